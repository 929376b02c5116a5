/*
 * Turns the form of a channel into a list of protocol properties. The form is read as a set of
 * changes: a key that is absent adds nothing, so the server is told only about what the page has
 * filled in. Some keys become several properties that must agree with each other, such as a limit
 * and its flags. Only a password that cannot be hashed makes the whole translation fail.
 */
#include "features/channels/channel_form.h"

#include "protocol/password.h"
#include "session/node_ids.h"

namespace kq {

std::string channel_id_from_payload(const Json& payload, std::string_view key) {
    return std::string(bare_channel_id(text_at(payload, key)));
}

Result<Parameters> map_channel_properties(const Json& form) {
    Parameters properties;
    auto add = [&](const char* name, std::string value) { properties.emplace_back(name, std::move(value)); };
    auto add_flag = [&](const char* name, bool value) { add(name, value ? "1" : "0"); };

    for (auto [key, name] : {std::pair("name", "channel_name"),
                             {"topic", "channel_topic"},
                             {"description", "channel_description"},
                             {"phoneticName", "channel_name_phonetic"}})
        if (member(form, key)) add(name, text_at(form, key));
    // A key that is present but holds no integer is sent as 0; it is not skipped.
    for (auto [key, name] : {std::pair("iconId", "channel_icon_id"),
                             {"neededTalkPower", "channel_needed_talk_power"},
                             {"codec", "channel_codec"},
                             {"codecQuality", "channel_codec_quality"},
                             {"deleteDelay", "channel_delete_delay"}})
        if (member(form, key)) add(name, std::to_string(integer_at(form, key).value_or(0)));
    if (member(form, "password")) {
        auto password = text_at(form, "password"), hash = hash_password(password);
        // An empty hash is sent below as "no password". Without this check, a password that could
        // not be hashed would leave the channel open to everybody.
        if (hash.empty() && !password.empty()) return fail("failure.passwordImpossible");
        add("channel_password", hash);
        add_flag("channel_flag_password", !hash.empty());
    }
    if (member(form, "channelType")) {
        // Both flags are sent each time, so that changing the type also clears the old flag. Any
        // other type, such as "temporary", gives 0 for both.
        auto type = text_at(form, "channelType");
        add_flag("channel_flag_permanent", type == "permanent");
        add_flag("channel_flag_semi_permanent", type == "semi-permanent");
    }
    // Only true is sent; false adds nothing.
    if (flag_at(form, "isDefault")) add_flag("channel_flag_default", true);
    if (member(form, "orderAfterChannelId")) {
        auto above = channel_id_from_payload(form, "orderAfterChannelId");
        // "ch-12" becomes "12"; an empty id becomes "0", which means that no channel is above.
        add("channel_order", above.empty() ? "0" : above);
    }
    // The property has the opposite sense: "encrypted": true is sent as 0.
    if (auto* encrypted = member(form, "encrypted"); encrypted && encrypted->is_boolean())
        add_flag("channel_codec_is_unencrypted", !encrypted->get<bool>());

    // The limit of people in a channel is a number, "unlimited", or "inherited" from the parent channel.
    if (auto* limit = member(form, "maxClients"); limit && (limit->is_number() || *limit == "unlimited")) {
        // 10 gives the flag 0 and the limit 10; "unlimited" gives 1 and -1. "inherited" is not
        // accepted here and adds nothing.
        add_flag("channel_flag_maxclients_unlimited", !limit->is_number());
        add("channel_maxclients", limit->is_number() ? json_text(*limit) : "-1");
    }
    if (auto* limit = member(form, "maxFamilyClients");
        limit && (limit->is_number() || *limit == "unlimited" || *limit == "inherited")) {
        // Both flags go out with the limit, so that the earlier kind of limit is switched off:
        // "inherited" gives 1, 0 and -1, and 20 gives 0, 0 and 20.
        add_flag("channel_flag_maxfamilyclients_inherited", *limit == "inherited");
        add_flag("channel_flag_maxfamilyclients_unlimited", *limit == "unlimited");
        add("channel_maxfamilyclients", limit->is_number() ? json_text(*limit) : "-1");
    }
    return properties;
}

}  // namespace kq
