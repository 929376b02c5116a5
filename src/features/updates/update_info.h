#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/json.h"

namespace kq {

// What the update service offers: {"beta": [{"platform": "linux", "arch": "x64", "version": {"major": 4,
// "minor": 3, "patch": 5, "timestamp": 1796577031946}, "sha256": "..."}]}, one list for each update channel.
// An entry without "arch" is for "x64". "signature" is that of the text "talvori-kq linux x64 4.3.5 SHA256",
// Ed25519 in Base64.

// The first entry of the channel that this computer can use; nullptr = there is none.
const Json* find_update_asset(const Json& info, std::string_view channel);

struct VersionNumbers {
    std::uint64_t major = 0, minor = 0, patch = 0;
    std::uint64_t timestamp = 0;  // of the build, Unix milliseconds
    auto operator<=>(const VersionNumbers&) const = default;
    std::string text() const;  // "4.3.5"
};

// Of the running program.
VersionNumbers client_version_numbers();

// Of the entry that find_update_asset finds. What is no non-negative integer counts as 0.
std::optional<VersionNumbers> latest_update_version(const Json& info, std::string_view channel);

// An update that may be installed: not older than the running program, and signed by the owner of this key
// where there is one.
Result<> check_update(const Json& asset, const VersionNumbers& version, std::string_view signed_by);

// From "4.3.4", "v4.10", "4.3.4-beta2". What is no number counts as 0.
std::array<std::uint64_t, 3> parse_version_triplet(std::string_view text);

// For the pages. Without `info` the service has not answered.
Json build_update_status(const std::optional<Json>& info, std::string_view channel,
                         std::string_view current_version, std::int64_t current_timestamp, bool can_update);

}  // namespace kq
