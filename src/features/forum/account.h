#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace kq {

// The user's account at the maker's forum, as it is stored in "forum.json".
struct ForumAccount {
    Json file;
    // `data` tells servers who the user is. `proof` is the forum's signature of `data`.
    std::string data, proof;
    Json facts;  // `data`, parsed

    bool operator==(const ForumAccount& other) const { return file == other.file; }
    std::string name() const;
    std::int64_t id() const;  // 0 = unknown
    bool is_staff() const;
    std::optional<std::int64_t> signed_at() const;  // ms since 1970
};

// Reads the account from the content of the file; nothing if nobody is logged in.
std::optional<ForumAccount> read_forum_account(Json file);

// The account as our pages receive it.
Json forum_user(const ForumAccount& account, const Json& shown_badges);

// The login key gives access to the whole account. So it is sent only to the maker's own services, and only
// encrypted. "" = the file does not have it.
std::string login_key_in(const Json& file);
void set_login_key(Json& file, const std::string& key);
// Removes the login key from `file`, and adds `name` instead: the name under which the desktop's secret store
// has the key.
void hide_login_key(Json& file, const std::string& name);
std::string hidden_login_key(const Json& file);

}  // namespace kq
