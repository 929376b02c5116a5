/*
 * Interprets the answer of the update service: which entry fits, which version it offers, whether
 * it may be installed, and what the pages are told. `find_update_asset` picks the entry for both
 * `latest_update_version` and `build_update_status`, while `check_update` gets an entry and a
 * version that its caller has already read. Versions are compared as three numbers from
 * `parse_version_triplet`, so a timestamp never decides which one is newer.
 */
#include "features/updates/update_info.h"

#include <charconv>

#include "base/build_info.h"
#include "base/text.h"
#include "protocol/signature.h"

namespace kq {
namespace {

std::uint64_t count_at(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    return value && value->is_number_unsigned() ? value->get<std::uint64_t>() : 0;
}

}  // namespace

// The result points into `info`, so it is valid only as long as `info` lives unchanged.
const Json* find_update_asset(const Json& info, std::string_view channel) {
    const Json* entries = member(info, channel);
    if (!entries || !entries->is_array()) return nullptr;
    for (const auto& entry : *entries)
        if (text_at(entry, "platform") == "linux" && optional_text_at(entry, "arch").value_or("x64") == "x64")
            return &entry;
    return nullptr;
}

std::string VersionNumbers::text() const {
    return std::to_string(major) + '.' + std::to_string(minor) + '.' + std::to_string(patch);
}

VersionNumbers client_version_numbers() {
    auto [major, minor, patch] = parse_version_triplet(client_version);
    return {major, minor, patch, std::uint64_t(build_timestamp)};
}

std::optional<VersionNumbers> latest_update_version(const Json& info, std::string_view channel) {
    const Json* entry = find_update_asset(info, channel);
    const Json* version = entry ? member(*entry, "version") : nullptr;
    // Only a missing entry or a version that is no object gives nullopt. An empty object gives
    // 0.0.0.
    if (!version || !version->is_object()) return std::nullopt;
    return VersionNumbers{count_at(*version, "major"), count_at(*version, "minor"),
                          count_at(*version, "patch"), count_at(*version, "timestamp")};
}

Result<> check_update(const Json& asset, const VersionNumbers& version, std::string_view signed_by) {
    // Arrays compare from the first number on, so 4.10.0 is not older than 4.9.9. An equal version
    // passes.
    if (std::array{version.major, version.minor, version.patch} < parse_version_triplet(client_version))
        return fail("failure.updateOlder", {{"version", version.text()}});
    // The version check comes first, so an older version is refused even if no key is set.
    if (signed_by.empty()) return {};
    auto key = from_base64(signed_by), signature = from_base64(text_at(asset, "signature"));
    // The signed text begins with the program's name. The owner of the key may sign other things with it,
    // too, and those signatures must not be valid here.
    auto text = "talvori-kq linux x64 " + version.text() + " " + ascii_lower(trim(text_at(asset, "sha256")));
    // The signature covers the version and the checksum together, so neither can be exchanged
    // alone. The text must match the signed one byte for byte, hence the lower case. A key or
    // signature that cannot be decoded counts as unsigned, and is tested before it is
    // dereferenced.
    if (!key || !signature || !has_signed(*key, text, *signature)) return fail("failure.updateUnsigned");
    return {};
}

std::array<std::uint64_t, 3> parse_version_triplet(std::string_view text) {
    text = trim(text);
    while (text.starts_with('v')) text.remove_prefix(1);
    std::array<std::uint64_t, 3> numbers{};
    auto pieces = split(text, '.');
    // `from_chars` stops at the first character that is no digit, and leaves the 0 in place if
    // there is no number or it is too large. So "v4.10" gives 4, 10, 0, and "4.3.4-beta2" gives 4,
    // 3, 4. Pieces after the third are ignored.
    for (std::size_t i = 0; i < numbers.size() && i < pieces.size(); ++i)
        std::from_chars(pieces[i].data(), pieces[i].data() + pieces[i].size(), numbers[i]);
    return numbers;
}

Json build_update_status(const std::optional<Json>& info, std::string_view channel,
                         std::string_view current_version, std::int64_t current_timestamp, bool can_update) {
    Json status{{"phase", info ? "upToDate" : "unavailable"},
                {"currentVersion", current_version},
                {"currentTimestamp", current_timestamp},
                {"latestVersion", nullptr},
                {"latestTimestamp", nullptr},
                {"channel", channel},
                {"message", nullptr},
                {"canUpdate", can_update},
                {"releaseChannelEnabled", true}};
    const Json* entry = info ? find_update_asset(*info, channel) : nullptr;
    // Without a usable entry, the phase set above stays, and the latest version remains null.
    if (!entry || !entry->contains("version")) return status;

    const auto latest = latest_update_version(*info, channel).value_or(VersionNumbers()).text();
    status["latestVersion"] = latest;
    const Json* built = member(entry->at("version"), "timestamp");
    // Copied only if it is a whole number, so that an unknown time stays null instead of becoming
    // 0.
    if (built && built->is_number_unsigned()) status["latestTimestamp"] = *built;
    if (parse_version_triplet(latest) > parse_version_triplet(current_version)) status["phase"] = "available";
    return status;
}

}  // namespace kq
