#pragma once

#include <optional>

#include "base/result.h"
#include "protocol/command.h"

namespace kq {

// What it means when a server refuses, as far as it matters for what comes next. The strings also reach the
// pages.
namespace refusal {
constexpr std::string_view nothing_there = "nothing-there";
constexpr std::string_view nothing_changed = "nothing-changed";  // all is as asked for already
constexpr std::string_view exists = "exists";                    // just the same is there already
constexpr std::string_view name_taken = "name-taken";
constexpr std::string_view not_allowed = "not-allowed";
constexpr std::string_view unwelcome = "unwelcome";  // the user himself, whatever he asks for
constexpr std::string_view banned = "banned";        // also for a while, after too many requests
constexpr std::string_view password = "password";    // of the server
constexpr std::string_view channel = "channel";      // it is gone or full
constexpr std::string_view channel_password = "channel-password";
constexpr std::string_view group_unknown = "group-unknown";
constexpr std::string_view person_unknown = "person-unknown";
constexpr std::string_view file_missing = "file-missing";
constexpr std::string_view privilege_key = "privilege-key";  // there is no such key (any more)
constexpr std::string_view forum_identity = "forum-identity";
}  // namespace refusal

// The error that an "error" line of the server stands for, in its own words; pages have ours for most of
// them.
Error server_error(const PropertyMap& line);
Error refusal_error(std::string text, std::int64_t number);

// "" for what means nothing special, and for errors that are not the server's. Errors of server_error() have
// it as their kind already.
std::string_view refusal_kind(const Error& error);

// For certain, by its numbers: "forbidden" or "no permission" may mean much.
bool says_right_is_missing(const Error& error);

// To a request for a list: with some servers "there is none" has other numbers then.
bool says_empty(const Error& error);

// A right by its name; pages say it in the words of the permission editor.
Words permission_words(const std::string& name);

// The security level that the server demands of the identity.
std::optional<int> required_security_level(const Error& error);

}  // namespace kq
