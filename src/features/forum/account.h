#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace kq {

// The user's account at the maker's forum, as "forum.json" has it.
struct ForumAccount {
    Json file;
    std::string data, proof;  // who he is, and the forum's signature: for the servers that he visits
    Json facts;               // what `data` says

    bool operator==(const ForumAccount& other) const { return file == other.file; }
    std::string name() const;
    std::int64_t id() const;  // 0 = unknown
    bool is_staff() const;
    std::optional<std::int64_t> signed_at() const;  // ms since 1970
};

// none when nobody is logged in.
std::optional<ForumAccount> read_forum_account(Json file);

// How our pages know it.
Json forum_user(const ForumAccount& account, const Json& shown_badges);

// The key of his login opens the whole account: it goes to the maker's services alone, and never in clear.
// "" = the file does not have it.
std::string login_key_in(const Json& file);
void set_login_key(Json& file, const std::string& key);
// In its place the file has the name under which the desktop keeps it.
void hide_login_key(Json& file, const std::string& name);
std::string hidden_login_key(const Json& file);

}  // namespace kq
