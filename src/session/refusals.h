#pragma once

#include <optional>

#include "base/result.h"
#include "protocol/command.h"

namespace kq {

// Why a server refuses a request, as far as the program reacts to it in different ways. The pages get these
// strings, too.
namespace refusal {
constexpr std::string_view nothing_there = "nothing-there";
constexpr std::string_view nothing_changed = "nothing-changed";  // everything was already as requested
constexpr std::string_view exists = "exists";                    // exactly the same thing exists already
constexpr std::string_view name_taken = "name-taken";
constexpr std::string_view not_allowed = "not-allowed";
// The server does not want this user, whatever they request.
constexpr std::string_view unwelcome = "unwelcome";
constexpr std::string_view banned = "banned";      // also for a while, after too many requests
constexpr std::string_view password = "password";  // the server's password is missing or wrong
constexpr std::string_view channel = "channel";    // the channel is gone or full
constexpr std::string_view channel_password = "channel-password";
constexpr std::string_view group_unknown = "group-unknown";
constexpr std::string_view person_unknown = "person-unknown";
constexpr std::string_view file_missing = "file-missing";
constexpr std::string_view privilege_key = "privilege-key";  // there is no such key (any more)
constexpr std::string_view forum_identity = "forum-identity";
}  // namespace refusal

// Makes an error from the server's "error" line, in the server's own words. For most errors pages have a text
// of ours.
Error server_error(const PropertyMap& line);
Error refusal_error(std::string text, std::int64_t number);

// One of the constants above; "" for refusals that mean nothing special, and for errors that do not come from
// the server. Errors from `server_error()` already have it as their kind.
std::string_view refusal_kind(const Error& error);

// Whether the user lacks a permission. Only the server's numbers decide: words like "forbidden" or "no
// permission" can mean many things.
bool says_right_is_missing(const Error& error);

// Whether the refusal of a list only means that the list is empty. Some servers have other numbers for that.
bool says_empty(const Error& error);

// A permission by its name. Pages show it in the words of the permission editor.
Words permission_words(const std::string& name);

// The security level that the server demands of the identity.
std::optional<int> required_security_level(const Error& error);

}  // namespace kq
