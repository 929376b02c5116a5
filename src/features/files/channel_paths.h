#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kq {

// Where a file lies on a server. In the usual form a folder begins with "/", has no "//" and no "/" at the
// end. Icons and avatars, like "/icon_300" and "/avatar_...", are internal files: they lie in no folder, and
// their whole path is their name.
struct ChannelPath {
    std::string dir;   // "" for an internal file
    std::string name;  // "" for a folder
    std::string full;
    bool operator==(const ChannelPath&) const = default;
};

// converts a folder's path to the usual form, like "/docs/songs"
std::string normalize_channel_dir(std::string_view text);
bool is_reserved_file_path(std::string_view text);  // whether the path is that of an internal file

// Returns the path of the file or folder `name`, which lies in the folder `base`. If `name` is empty, `base`
// is the whole path.
ChannelPath resolve_channel_path(std::string_view base, std::string_view name = "");
// Like `resolve_channel_path`, but in channel 0 the path "/avatar" is an internal file, too: the user's own
// avatar.
ChannelPath resolve_channel_file_path(std::int64_t channel, std::string_view base,
                                      std::string_view name = "");

// Returns the forms in which a command may name the file's folder. Some servers expect another form than
// others, so try all forms in this order.
std::vector<std::string> transfer_path_forms(const ChannelPath& path);

std::string join_channel_path(std::string_view folder, std::string_view name);
std::optional<std::int64_t> parse_icon_file_name(std::string_view name);  // returns 300 for "icon_300"
// What follows "/avatar_" in the path of a person's avatar; nullopt when the unique id is not valid.
std::optional<std::string> avatar_key_from_uid(std::string_view unique_id);
std::string local_file_name(std::string_view path);  // the last part, after any "/" or "\"

}  // namespace kq
