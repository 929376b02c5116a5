/*
 * Finds the user's login key, identity and facts in the JSON stored for the forum account, and
 * builds the user object for the pages. `read_forum_account` settles which text is the account
 * data and parses it into `facts`, which the getters and `forum_user` then read. The key functions
 * work on the JSON itself, where the key may stand under several names.
 */
#include "features/forum/account.h"

#include "base/numbers.h"
#include "base/text.h"
#include "features/forum/signed_data.h"

namespace kq {
namespace {

constexpr const char* hidden_key = "keptKey";
constexpr std::size_t longest_line = 254;  // no mail address or name is longer

// Returns a reference into `file`, or to a shared null, so `file` must outlive the result.
const Json& part(const Json& file, std::string_view name) {
    static const Json nothing;
    auto found = member(file, name);
    return found ? *found : nothing;
}

bool is_premium(const Json& facts) {
    if (auto groups = member(facts, "user_groups"); groups && groups->is_array())
        for (auto& group : *groups)
            if (group == 5 || group == "5") return true;
    return flag_at(facts, "is_premium");
}

}  // namespace

std::string login_key_in(const Json& file) {
    // A key at the top level wins over one inside "raw".
    auto key = first_text(file, {"token", "authKey"});
    return key.empty() ? first_text(part(file, "raw"), {"auth-key", "auth_key", "key"}) : key;
}

void set_login_key(Json& file, const std::string& key) {
    // The name of a hidden key goes too, so that a new key never stands beside the name of an old
    // one.
    for (auto name : {"token", "authKey", hidden_key}) file.erase(name);
    auto& raw = file["raw"];
    if (!raw.is_object()) raw = Json::object();
    for (auto name : {"auth-key", "auth_key", "key"}) raw[name] = key;
}

void hide_login_key(Json& file, const std::string& name) {
    set_login_key(file, "");
    // This must come before the erase below, because the data may have to be unpacked from that
    // inner "raw".
    file["forumData"] = read_forum_account(file)->data;
    // The forum's answer is stored in the member "raw". This answer may have a member "raw", too, which
    // contains the whole answer once more. Delete this copy, because it also has the login key.
    file["raw"].erase("raw");
    file[hidden_key] = name;
}

std::string hidden_login_key(const Json& file) {
    return text_at(file, hidden_key);
}

std::optional<ForumAccount> read_forum_account(Json file) {
    if (!file.is_object()) return {};
    ForumAccount account{.data = text_at(file, "forumData"), .proof = text_at(file, "forumProof")};
    // Text that does not begin like a JSON object is replaced by the data inside the forum's
    // answer. If the result cannot be parsed, `facts` is null.
    if (!trim(account.data).starts_with('{'))
        account.data = unpack_signed_data(text_at(part(file, "raw"), "raw"));
    account.facts = parse_json(account.data).value_or(Json());
    account.file = std::move(file);
    return account;
}

std::string ForumAccount::name() const {
    return optional_text_at(facts, "user_name").value_or(text_at(part(file, "identity"), "username"));
}

std::int64_t ForumAccount::id() const {
    auto id = integer_at(facts, "user_id");
    // The id may come as 42 or as "42". The one noted at login is only the last resort.
    if (!id) id = parse_integer(text_at(facts, "user_id"));
    return id ? *id : integer_at(part(file, "identity"), "userId").value_or(0);
}

bool ForumAccount::is_staff() const {
    return flag_at(facts, "is_staff");
}

std::optional<std::int64_t> ForumAccount::signed_at() const {
    return lenient_integer_at(facts, "data_age");
}

Json forum_user(const ForumAccount& account, const Json& shown_badges) {
    Json user{{"username", first_characters(account.name(), longest_line)},
              {"userId", account.id()},
              {"verified", true},
              {"isStaff", account.is_staff()},
              {"isPremium", is_premium(account.facts)},
              {"badges", shown_badges}};
    // The first of these members that contains an "@" wins.
    for (auto name : {"email", "user_email", "mail", "user_mail", "e_mail"})
        if (auto mail = trimmed_text_at(account.facts, name); mail.contains('@')) {
            user["email"] = first_characters(mail, longest_line);
            break;
        }
    if (auto avatar = text_at(account.facts, "avatar_url"); !trim(avatar).empty()) user["avatarUrl"] = avatar;
    return user;
}

}  // namespace kq
