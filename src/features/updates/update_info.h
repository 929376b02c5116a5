#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json.h"

namespace kq {

// The answer of the update service: {"beta": [{"platform": "linux", "arch": "x64", "version": {"major": 4,
// "minor": 3, "patch": 5, "timestamp": 1796577031946}, "sha256": "..."}]}, with a list for each update
// channel. An entry without "arch" is for "x64". An entry may have a "signature" of the text "talvori-kq
// linux x64 4.3.5 SHA256", made with Ed25519, in Base64.

// Finds the update for this computer: the first entry of the update channel with the right platform and
// "arch". nullptr = there is none.
const Json* find_update_asset(const Json& info, std::string_view channel);

struct VersionNumbers {
    std::uint64_t major = 0, minor = 0, patch = 0;
    std::uint64_t timestamp = 0;  // of the build, Unix milliseconds
    auto operator<=>(const VersionNumbers&) const = default;
    std::string text() const;  // "4.3.5"
};

// The version of the running program.
VersionNumbers client_version_numbers();

// The version in the entry that `find_update_asset` returns. Values that are not whole numbers from 0 up
// count as 0.
std::optional<VersionNumbers> latest_update_version(const Json& info, std::string_view channel);

// Fails if the update must not be installed: it is older than the running program, or it is not signed with
// the key `signed_by`. An empty key needs no signature.
Result<> check_update(const Json& asset, const VersionNumbers& version, std::string_view signed_by);

// Reads a version like "4.3.4", "v4.10" or "4.3.4-beta2". Parts that are no numbers count as 0.
std::array<std::uint64_t, 3> parse_version_triplet(std::string_view text);

// Returns the update status for pages. Without `info`, the status says that the update service has not
// answered.
Json build_update_status(const std::optional<Json>& info, std::string_view channel,
                         std::string_view current_version, std::int64_t current_timestamp, bool can_update);

}  // namespace kq
