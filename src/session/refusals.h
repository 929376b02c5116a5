#pragma once

#include <optional>

#include "base/result.h"
#include "protocol/command.h"

namespace kq {

// Reasons for which a server refuses a request, if the program handles them in a special way. The pages also
// get these strings.
namespace refusal {
constexpr std::string_view nothing_there = "nothing-there";
constexpr std::string_view nothing_changed = "nothing-changed";  // the server already had all of these values
constexpr std::string_view exists = "exists";                    // the server already has an identical entry
constexpr std::string_view name_taken = "name-taken";
constexpr std::string_view not_allowed = "not-allowed";
// The server refuses every request of this user, for example because they are on its blacklist.
constexpr std::string_view unwelcome = "unwelcome";
constexpr std::string_view banned = "banned";      // also a temporary ban after too many requests
constexpr std::string_view password = "password";  // the server's password is missing or wrong
constexpr std::string_view channel = "channel";    // the channel was deleted or is full
constexpr std::string_view channel_password = "channel-password";
constexpr std::string_view group_unknown = "group-unknown";
constexpr std::string_view person_unknown = "person-unknown";
constexpr std::string_view file_missing = "file-missing";
constexpr std::string_view file_present = "file-present";    // another file has this name
constexpr std::string_view privilege_key = "privilege-key";  // the key does not exist, or was already used
constexpr std::string_view forum_identity = "forum-identity";
}  // namespace refusal

// Converts the server's "error" line to an error with the server's own text. For most errors, pages show our
// own text instead.
Error server_error(const PropertyMap& line);
Error refusal_error(std::string text, std::int64_t number);

// Returns why the server has refused a request: one of the constants in `refusal`. Returns "" for all other
// refusals, and for errors that do not come from the server. Errors from `server_error()` already contain
// this value as their kind.
std::string_view refusal_kind(const Error& error);

// Whether the user lacks a permission. Only the server's error number decides, because texts like "forbidden"
// or "no permission" can mean many things.
bool says_permission_is_missing(const Error& error);

// Whether an error only means that the requested list is empty. Some servers use other error numbers for
// that.
bool says_empty(const Error& error);

// Returns a permission's name as users see it, for example in the permission editor. Pages can translate it.
Words permission_words(const std::string& name);

// Returns the security level that the server requires of the user's identity.
std::optional<int> required_security_level(const Error& error);

}  // namespace kq
