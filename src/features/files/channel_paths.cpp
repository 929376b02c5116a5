/*
 * Turns the paths and names that callers give into the forms that go to a server, purely as text
 * and without any shared state. Resolving joins folder and name, merges repeated slashes, then
 * checks for an internal file, and splits the path at its last slash only if it is none. The
 * folder part of that result is what the forms for a command are made from.
 */
#include "features/files/channel_paths.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

std::string with_slashes(std::string_view text) {
    std::string changed(text);
    std::ranges::replace(changed, '\\', '/');
    return changed;
}

std::string collapse_slashes(std::string text) {
    // `unique` only moves the kept letters forward and returns the leftover tail, so the tail
    // still has to be erased. Only slashes count as equal: "/a//bb" becomes "/a/bb".
    auto doubled = std::ranges::unique(text, [](char a, char b) { return a == '/' && b == '/'; });
    text.erase(doubled.begin(), doubled.end());
    return text;
}

// The path from the root on. A path that begins with "/" keeps its white space, because "/docs " is another
// folder than "/docs". Any other path is trimmed.
std::string rooted(std::string_view text) {
    auto path = with_slashes(text);
    if (!path.starts_with('/')) path = "/" + std::string(trim(path));
    return collapse_slashes(std::move(path));
}

}  // namespace

std::string normalize_channel_dir(std::string_view text) {
    auto path = rooted(text);
    // One `pop_back` is enough because repeated slashes are already merged. The size check keeps
    // the root "/", which is also the result for an empty text.
    if (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return path;
}

bool is_reserved_file_path(std::string_view text) {
    auto path = ascii_lower(trim(with_slashes(text)));
    if (!path.starts_with('/')) return false;
    constexpr std::string_view avatar = "/avatar_";
    if (path.starts_with(avatar)) return path.size() > avatar.size() && !path.contains('\n');
    std::string_view number = path;
    if (!number.starts_with("/icon_")) return false;
    number.remove_prefix(6);
    // "/icon_-5" is internal, but "/icon_-" is not, because a digit must follow.
    if (number.starts_with('-')) number.remove_prefix(1);
    return !number.empty() && number.find_first_not_of("0123456789") == number.npos;
}

ChannelPath resolve_channel_path(std::string_view base, std::string_view name) {
    std::string path(name);  // a name keeps its blanks and backslashes
    if (!path.starts_with('/')) {
        auto folder = rooted(base);
        path = path.empty() ? folder : (folder.ends_with('/') ? folder : folder + "/") + path;
    }
    path = collapse_slashes(std::move(path));
    // This must come before the split, which would give "/icon_300" the folder "/" and the name
    // "icon_300".
    if (is_reserved_file_path(path)) return {"", path, path};
    auto slash = path.rfind('/');
    // There is a slash in any case, since the path was rooted above. At position 0 the folder
    // would come out as "", which stands for an internal file, so "/a.txt" gets "/" instead.
    return {slash ? path.substr(0, slash) : "/", path.substr(slash + 1), path};
}

ChannelPath resolve_channel_file_path(std::int64_t channel, std::string_view base, std::string_view name) {
    auto path = resolve_channel_path(base, name);
    auto own = ascii_lower(path.full);
    if (channel == 0 && (own == "/avatar" || own == "/avatar_")) return {"", path.full, path.full};
    return path;
}

std::vector<std::string> transfer_path_forms(const ChannelPath& path) {
    if (path.dir.empty() || is_reserved_file_path(path.name)) return {""};
    auto usual = normalize_channel_dir(path.dir);
    if (usual == "/") return {usual};
    return {usual, usual + "/"};
}

std::string join_channel_path(std::string_view folder, std::string_view name) {
    while (folder.ends_with('/')) folder.remove_suffix(1);
    return std::string(folder) + "/" + std::string(name);
}

std::optional<std::int64_t> parse_icon_file_name(std::string_view name) {
    if (name.starts_with('/')) name.remove_prefix(1);
    // The order matters: `substr(5)` throws for a shorter name, and is reached only after five
    // letters have matched.
    if (!ascii_lower(name.substr(0, 5)).starts_with("icon_") || name.substr(5).starts_with('+')) return {};
    return parse_integer(name.substr(5));
}

std::optional<std::string> avatar_key_from_uid(std::string_view unique_id) {
    std::string id;
    for (char letter : unique_id)
        if (auto usual = letter == '-'   ? '+'
                         : letter == '_' ? '/'
                                         : letter;
            ('a' <= usual && usual <= 'z') || ('A' <= usual && usual <= 'Z') ||
            ('0' <= usual && usual <= '9') || usual == '+' || usual == '/')
            id += usual;
    // A single letter left over holds 6 bits, too few for a byte, so it is dropped. The padding
    // was filtered out above and is added anew: 27 letters get one "=".
    if (id.size() % 4 == 1) id.pop_back();
    id.append((4 - id.size() % 4) % 4, '=');
    auto bytes = from_base64(id);
    if (!bytes || bytes->empty()) return {};
    std::string key;
    for (unsigned char byte : *bytes) {
        // Each byte gives two letters from "a" to "p", the high half first: 0x4f becomes "ep".
        key += char('a' + (byte >> 4));
        key += char('a' + (byte & 15));
    }
    return key;
}

std::string local_file_name(std::string_view path) {
    while (path.ends_with('/') || path.ends_with('\\')) path.remove_suffix(1);
    // Without a separator `find_last_of` returns `npos`, and adding 1 wraps to 0, so the whole
    // text is the name.
    return std::string(path.substr(path.find_last_of("/\\") + 1));
}

}  // namespace kq
