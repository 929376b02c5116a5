#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace kq {

// The user's account at the maker's forum, as "forum.json" has it.
struct ForumAccount {
    Json file;
    std::string key;  // opens the whole account: it goes to the maker's services alone, never in clear
    std::string data, proof;  // who he is, and the forum's signature: for the servers that he visits
    Json facts;               // what `data` says

    bool operator==(const ForumAccount& other) const { return file == other.file && key == other.key; }
    std::string name() const;
    std::int64_t id() const;  // 0 = unknown
    bool is_staff() const;
    std::optional<std::int64_t> signed_at() const;  // ms since 1970
};

// none when nobody is logged in.
std::optional<ForumAccount> read_forum_account(Json file);

// How our pages know it.
Json forum_user(const ForumAccount& account, const Json& shown_badges);

// Where the key stands in the file.
std::string login_key_in(const Json& file);
void set_login_key(Json& file, const std::string& key);

}  // namespace kq
