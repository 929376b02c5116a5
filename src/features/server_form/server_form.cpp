/*
 * Translates between a server's properties and the form that edits them. server_form turns the
 * properties into typed JSON values, using the tables below for texts, numbers and log switches.
 * server_changes goes the other way: it takes the fields of an edited form and writes them as text
 * parameters for the protocol. Both use the full protocol names as keys, so a field comes back
 * under the name with which it was sent out.
 */
#include "features/server_form/server_form.h"

#include "base/numbers.h"
#include "protocol/password.h"
#include "session/properties.h"

namespace kq {
namespace {

// The tables below leave this prefix out, and server_form puts it in front of each key.
const std::string prefix = "virtualserver_";

constexpr std::array texts = {"unique_identifier",  "welcomemessage", "hostmessage",
                              "hostbanner_gfx_url", "hostbanner_url", "hostbutton_tooltip",
                              "hostbutton_url",     "name_phonetic",  "hostbutton_gfx_url"};

// The second value is used when the server has not sent the property: without "maxclients", for
// example, the form shows 32.
constexpr std::pair<const char*, std::int64_t> integers[] = {
    {"maxclients", 32},
    {"reserved_slots", 0},
    {"hostmessage_mode", 0},
    {"hostbanner_gfx_interval", 0},
    {"hostbanner_mode", 0},
    {"max_upload_total_bandwidth", -1},
    {"upload_quota", -1},
    {"max_download_total_bandwidth", -1},
    {"download_quota", -1},
    {"antiflood_points_tick_reduce", 25},
    {"antiflood_points_needed_command_block", 150},
    {"antiflood_points_needed_ip_block", 300},
    {"needed_identity_security_level", 8},
    {"codec_encryption_mode", 0},
    {"default_server_group", 0},
    {"default_channel_group", 0},
    {"default_channel_admin_group", 0},
    {"complain_autoban_count", 0},
    {"complain_autoban_time", 0},
    {"complain_remove_time", 0},
    {"min_clients_in_channel_before_forced_silence", 0},
    {"channel_temp_delete_delay_default", 60}};

constexpr std::array logs = {"log_client", "log_channel",     "log_server",
                             "log_query",  "log_permissions", "log_filetransfer"};

// Writes a number for the protocol, without an exponent.
std::string number_text(const Json& number) {
    // JSON would write a large floating-point number such as 1e21 with an exponent; the fixed
    // format writes out all its digits. The longest double needs fewer than 400 characters in this
    // format, so the buffer is always big enough.
    if (number.is_number_integer()) return number.dump();
    std::array<char, 400> digits;
    auto end =
        std::to_chars(digits.begin(), digits.end(), number.get<double>(), std::chars_format::fixed).ptr;
    return {digits.begin(), end};
}

}  // namespace

Json server_form(const PropertyMap& server, const std::string& fallback_name) {
    Json form;
    form[prefix + "name"] =
        server.contains(prefix + "name") ? prop_text(server, prefix + "name") : fallback_name;
    form[prefix + "password"] = "";
    form[prefix + "flag_password"] = prop_text(server, prefix + "flag_password") != "0";
    // An icon id may be written as a negative number. The conversion maps it to the unsigned
    // 32-bit form: -1 becomes 4294967295. server_changes converts in the same way, so both
    // spellings give the same parameter.
    form[prefix + "icon_id"] = std::uint32_t(integer_of(server, prefix + "icon_id"));
    for (auto key : texts) form[prefix + key] = prop_text(server, prefix + key);
    for (auto [key, usual] : integers) form[prefix + key] = integer_of(server, prefix + key, usual);
    // Everything except "0" counts as on here, while weblist_enabled below is on only for "1".
    for (auto key : logs) form[prefix + key] = prop_text(server, prefix + key) != "0";
    form[prefix + "weblist_enabled"] = prop_text(server, prefix + "weblist_enabled") == "1";
    form[prefix + "priority_speaker_dimm_modificator"] =
        json_number(number_of(server, prefix + "priority_speaker_dimm_modificator", -18));
    return form;
}

Result<Parameters> server_changes(const Json& form) {
    Parameters changes;
    // No value means that the password stays, and an empty text means that it is removed. The
    // password is held back until the loop is over, so that it can be checked first.
    std::optional<std::string> password;
    for (auto& [key, value] : (form.is_object() ? form : Json::object()).items()) {
        if (key == "connectionId" || key == prefix + "unique_identifier" || key == prefix + "flag_password")
            continue;
        if (key == prefix + "password") {
            if (value.is_null()) password = "";
            if (value.is_string() && value != "") password = value;
            continue;
        }
        // Values of other kinds, such as null, lists and objects, add no parameter. Booleans
        // become "1" or "0".
        if (value.is_string())
            changes.emplace_back(key, value);
        else if (value.is_boolean())
            changes.emplace_back(key, value.get<bool>() ? "1" : "0");
        else if (value.is_number() && key == prefix + "icon_id")
            changes.emplace_back(key,
                                 std::to_string(std::uint32_t(saturate<std::int64_t>(value.get<double>()))));
        else if (value.is_number())
            changes.emplace_back(key, number_text(value));
    }
    // The hash only shows whether the password can be used; the parameter carries the password
    // itself. An empty password skips this check, because it stands for removal.
    if (password && !password->empty() && hash_password(*password).empty())
        return fail("failure.passwordImpossible");
    if (password) changes.emplace_back(prefix + "password", *password);
    // This also happens if the form holds only skipped fields, such as a connectionId and an empty
    // password.
    if (changes.empty()) return fail("failure.nothingToSave");
    return changes;
}

}  // namespace kq
