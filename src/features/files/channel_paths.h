#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kq {

// Where a file lies on a server. In the usual form a folder begins with "/", has no "//" and no "/" at the
// end.
//
// Icons and avatars, "/icon_300" and "/avatar_...", are internal: servers know them by their whole path as
// the name, in no folder.
struct ChannelPath {
    std::string dir;   // "" for an internal file
    std::string name;  // "" for a folder
    std::string full;
    bool operator==(const ChannelPath&) const = default;
};

std::string normalize_channel_dir(std::string_view text);  // to the usual form
bool is_reserved_file_path(std::string_view text);         // an internal file

// `base` is the folder of `name`, or the whole path when there is no name.
ChannelPath resolve_channel_path(std::string_view base, std::string_view name = "");
// The same, and in channel 0 the own avatar "/avatar" is internal, too.
ChannelPath resolve_channel_file_path(std::int64_t channel, std::string_view base,
                                      std::string_view name = "");

// How a command may name the folder: servers differ. To be tried in this order.
std::vector<std::string> transfer_path_forms(const ChannelPath& path);

std::string join_channel_path(std::string_view folder, std::string_view name);
std::optional<std::int64_t> parse_icon_file_name(std::string_view name);  // "icon_300"
// What follows "/avatar_" in the name of somebody's avatar; none when the unique id is no such thing.
std::optional<std::string> avatar_key_from_uid(std::string_view unique_id);
std::string local_file_name(std::string_view path);  // the last part, whichever slashes

}  // namespace kq
