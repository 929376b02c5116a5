/*
 * Logs the user in at the forum, supplies the signed identity for logins to servers, and keeps the
 * badges in step with the badge service. A login or a renewal is written through `account`, whose
 * change notice leads to `show_new_account`; from there new badges reach `known`, the disk, the
 * pages and the servers. `read` fills `known`, so code that needs the badges awaits it first. The
 * user may log out or switch accounts during a request, so `identity` and `ask_for_badges` read
 * the account again afterwards and compare the ids.
 */
#include "features/forum/forum.h"

#include "base/log.h"
#include "base/moment.h"
#include "base/text.h"
#include "features/forum/service.h"
#include "features/forum/signed_data.h"
#include "session/properties.h"
#include "session/publication.h"

namespace kq {
namespace {

constexpr std::string_view badge_file = "forum-badges.json";
constexpr seconds patience{2};  // how long the login to a server waits for a slow forum

// null removes the file. A failure to remove it is ignored and reported as success.
Result<> store_badges(const fs::path& data_dir, const Json& badges) {
    if (!badges.is_null()) return write_json_file(data_dir, badge_file, badges);
    std::error_code ignored;
    fs::remove(data_dir / badge_file, ignored);
    return {};
}

// Only the values are encoded, so the names must be plain. The fields a = "1&2" and b = "3" become
// "a=1%262&b=3".
std::string form(const std::vector<std::pair<std::string, std::string>>& fields) {
    std::string text;
    for (auto& [name, value] : fields) text += (text.empty() ? "" : "&") + name + "=" + percent_encode(value);
    return text;
}

// The badges that were last sent to the server. nullopt = none were sent since the last login.
struct ShownBadges {
    std::optional<std::string> text;
};

}  // namespace

Forum::Forum(AccountFile& account_, TabRegistry& tabs_, Http http_, const Services& services)
    : account(account_),
      tabs(tabs_),
      runtime(tabs_.runtime),
      http(std::move(http_)),
      address(services.forum),
      keys(services.forum_keys),
      stored(runtime,
             [folder = tabs_.data_dir](const Json& badges) { return store_badges(folder, badges); }) {
    // `AccountFile` sets its new account before it tells of the change, so `show_new_account` can
    // rely on `account.last()`.
    account.changes.follow(runtime.scope, [this] { show_new_account(); });
}

// ---- The user's identity

Task<Json> Forum::log_in(std::string name, std::string password) {
    auto fields = form({{"username", name}, {"password", password}, {"remember", "true"}});
    if (auto device = device_id(); !device.empty())
        fields +=
            "&" +
            form(
                {{"device_id", device}, {"device", device}, {"client_id", device}, {"client", "Fennimore2"}});
    auto url = CO_TRY(service_url(address, "/?web-api/v1/login"));
    auto answer =
        CO_TRY(co_await ask_service(http,
                                    {.url = std::move(url),
                                     .headers = {{"Content-Type", "application/x-www-form-urlencoded"}},
                                     .body = std::move(fields),
                                     .timeout = seconds(20)},
                                    make_error("failure.forumService")));
    const Json& facts = answer.body;
    // The forum may refuse a login in the body although the HTTP status is good, so both are
    // checked.
    if (!facts.is_object() || answer.status >= 300 || text_at(facts, "status") == "error")
        co_return refused(facts, password, make_error("failure.forumLogin"));

    auto first = [&](std::initializer_list<const char*> names) {
        for (auto each : names)
            if (auto value = member(facts, each)) return *value;
        return Json();
    };
    Json identity{
        {"username", name}, {"userId", integer_at(facts, "user_id").value_or(0)}, {"verified", true}};
    // The whole answer is kept as "raw", because `login_key_in` looks for the key there, too. If
    // the answer has no "data", null is stored, and `read_forum_account` turns to the data inside
    // "raw".
    co_await account.write({{"identity", identity},
                            {"forumData", first({"data"})},
                            {"forumProof", first({"sign", "signature"})},
                            {"raw", facts}});
    co_return identity;
}

std::string Forum::device_id() const {
    return text_at(tabs.settings.all(), "hwid");
}

Json Forum::service() const {
    return {{"address", address}, {"canProve", !keys.empty()}};
}

bool Forum::has_signed(const std::string& data, const std::string& proof) const {
    return is_signed_by(keys, data, proof);
}

// Correctly signed data is returned at once if it is at most 24 hours old. Otherwise a renewal
// starts, and data of up to 48 hours can still stand in for the new one. Signed 30 hours ago, it
// is returned if the renewal takes longer than 2 seconds. Signed 50 hours ago, it is not usable:
// the wait has no time limit of its own, and a failed renewal gives an empty identity.
boost::asio::awaitable<ForumIdentity> Forum::identity() {
    auto now = co_await account.read();
    if (!now || now->data.empty() || now->proof.empty()) co_return ForumIdentity();
    bool is_signed = has_signed(now->data, now->proof);
    auto is_within = [at = now->signed_at().value_or(INT64_MAX)](std::int64_t hours) {
        return at >= unix_milliseconds() - hours * 3'600'000;
    };
    if (is_signed && is_within(24)) co_return ForumIdentity{now->data, now->proof};
    bool is_usable = is_signed && is_within(48);
    auto [sender, receiver] = make_reply<ForumIdentity>(runtime);
    // The renewal runs as a task of its own, so it goes on and stores its result even if the wait
    // below ends early. That is why it holds copies of the account and of `is_usable`.
    runtime.spawn([this, old = *now, is_usable, answer = std::move(sender)]() mutable -> Task<> {
        answer.send(CO_TRY(co_await renewing.get(runtime, [&] { return renew(old, is_usable); })));
        co_return Result<>();
    });
    // If the old identity is still valid, wait only a short time for the new one, so that the login to a
    // server is not delayed.
    auto renewed = co_await receiver.wait(is_usable ? runtime.now() + patience : Time::max());
    auto later = co_await account.read();
    // If the user has logged out or changed the account meanwhile, return no identity.
    if (!later || later->id() != now->id()) co_return ForumIdentity();
    // Only a usable identity gets a time limit above, so a timeout implies that the old one may
    // still be sent.
    if (!renewed && receiver.timed_out()) co_return ForumIdentity{now->data, now->proof};
    co_return renewed.value_or(ForumIdentity());
}

Task<Renewal> Forum::ask_for_renewal() {
    auto key = CO_TRY(co_await account.key());
    if (key.empty()) co_return fail("no key is stored");
    auto url = CO_TRY(service_url(address, "/?web-api/v1/renew&" + form({{"auth_key", key}})));
    if (auto device = device_id(); !device.empty())
        url += "&" + form({{"device_id", device}, {"device", device}});
    auto answer = CO_TRY(co_await ask_service(
        http, {.url = std::move(url), .headers = {{"Accept", "application/json"}}, .timeout = seconds(10)},
        make_error("failure.forumService")));
    if (answer.status < 200 || answer.status > 299)
        co_return fail("Forum renew failed" + answer.status_text());
    auto renewal = read_renewal(answer.body, keys);
    // `renew` writes this text to the log, where the login key must not appear.
    if (!renewal) co_return fail(without_secret(renewal.error().text, key));
    // An answer without a new key leaves the old one in force. Without this line, `renew` would
    // overwrite the stored key with "".
    if (auto* fresh = std::get_if<RenewedData>(&*renewal); fresh && fresh->key.empty()) fresh->key = key;
    co_return renewal;
}

// Has three outcomes. New data is stored and returned. After a failed request the old identity is
// returned if it is usable, and the account stays. If the forum demands a new login, the account
// is removed, but only when the old identity is no longer usable.
Task<ForumIdentity> Forum::renew(ForumAccount old, bool is_usable) {
    auto as_before = is_usable ? ForumIdentity{old.data, old.proof} : ForumIdentity();
    auto renewal = co_await ask_for_renewal();
    if (!renewal) {
        log_warning("[forum] renew failed: " + renewal.error().text);
        co_return as_before;
    }
    if (auto* fresh = std::get_if<RenewedData>(&*renewal)) {
        Json file = old.file;
        file["forumData"] = fresh->data;
        file["forumProof"] = fresh->proof;
        // This also drops the name of the old key in the secret store. When the file is written,
        // `AccountFile` tries to hide the key again under a new name, and then forgets the old
        // entry.
        set_login_key(file, fresh->key);
        // Does nothing if the account has changed during the request. The new identity is returned
        // even then, so `identity` compares the ids afterwards.
        co_await account.replace(old, std::move(file));
        log_info("[forum] identity renewed");
        co_return ForumIdentity{fresh->data, fresh->proof};
    }
    if (is_usable) {
        log_warning("[forum] renew says login required; keeping the still valid identity");
        co_return as_before;
    }
    log_warning("[forum] identity expired and the session is gone: forum login removed");
    co_await account.replace(old, nullptr);
    co_return ForumIdentity();
}

// ---- The user's badges

// Reads the account, and its badges into `known`.
boost::asio::awaitable<std::optional<ForumAccount>> Forum::read() {
    // When this method returns an account, `known` has a value, too. The callers rely on this and
    // dereference `known` unchecked.
    co_await account.read();
    if (account.last() && !known) {
        auto file =
            co_await runtime.on_pool([folder = tabs.data_dir] { return read_json_file(folder, badge_file); });
        // Both are tested again, because the account may be gone or another task may have filled
        // `known` while the file was being read.
        if (auto& now = account.last(); now && !known) {
            known = read_stored_badges(*file, address);
            // Stored badges of another user are dropped, and the list in the account's own data is
            // used.
            if (!known || known->user_id != now->id()) known = signed_badges(*now, address);
        }
    }
    co_return account.last();
}

boost::asio::awaitable<Json> Forum::user() {
    auto now = co_await read();
    co_return now ? forum_user(*now, known->shown()) : Json();
}

boost::asio::awaitable<Json> Forum::badges() {
    co_return co_await read() ? badges_view(*known) : Json();
}

void Forum::show_new_account() {
    auto& now = account.last();
    // The badges from the account's data are shown at once, without waiting for the service. If
    // the sync below fails, they simply stay.
    set_badges(now ? std::optional(signed_badges(*now, address)) : std::nullopt);
    if (!now) return;
    runtime.spawn([this]() -> Task<> {
        if (auto synced = co_await sync_badges(); !synced)
            log_warning("[forum] badge sync after login failed: " + synced.error().text);
        co_return Result<>();
    });
}

// Stores the badges, and sends them to the pages and to all servers.
void Forum::set_badges(std::optional<Badges> badges) {
    // `known` must be set first, because everything below reads it. While a user is logged in,
    // `badges` must have a value, since the event dereferences `known`. After a logout it is
    // nullopt, and the null passed on makes `store_badges` delete the file.
    known = std::move(badges);
    runtime.spawn(stored.save(known ? stored_badges(*known) : Json()));
    auto& now = account.last();
    emit_event(tabs.events, "forum:on-identity-changed", now ? forum_user(*now, known->shown()) : Json());
    for (auto& tab : tabs.tabs) show_badges_on(tab);
}

Task<Json> Forum::sync_badges() {
    return ask_for_badges({{"action", "sync"}});
}

Task<Json> Forum::redeem_badge(std::string code) {
    return ask_for_badges({{"action", "redeem"}, {"code", std::move(code)}});
}

Task<Json> Forum::choose_badges(std::vector<std::int64_t> ids) {
    return ask_for_badges({{"action", "equip"}, {"badge_ids", std::move(ids)}});
}

Task<Json> Forum::ask_for_badges(Json question) {
    // One question at a time, so that a late answer to an older question cannot replace the badges
    // from a newer one.
    auto turn = co_await asking.take(runtime);
    auto now = co_await read();
    auto key = CO_TRY(co_await account.key());
    if (!now || key.empty()) co_return fail("failure.badgeLogin");
    // Replaces the ids in `question` itself, so the service is asked for the same list that is
    // applied to the badges after the answer.
    if (auto ids = member(question, "badge_ids")) question["badge_ids"] = possible_choice(*known, *ids);
    question["auth_key"] = key;
    auto url = CO_TRY(service_url(address, "/api/badges.php"));
    auto request = CO_TRY(question_with_key(std::move(url), key, question));
    request.timeout = seconds(10);
    auto name = make_error("failure.badgeService");
    auto answer = CO_TRY(co_await ask_service(http, std::move(request), name, EmptyAnswer::is_empty_object));
    // A missing "ok" counts as true, so then the HTTP status alone decides.
    if (answer.status >= 300 || !flag_at(answer.body, "ok", true))
        co_return refused(
            answer.body, key,
            make_error("failure.serviceError", {{"service", name}, {"status", answer.status_text()}}));

    auto later = co_await read();
    // If the user has changed the account or logged out meanwhile, the answer is for the old account. So do
    // not use it.
    if (!later || later->id() != now->id()) co_return fail("failure.badgeLogin");
    auto changed = *known;
    auto redeemed = update_badges(changed, answer.body, later->is_staff(), address);
    // `update_badges` has just filled `chosen` from the answer, so the user's choice must be
    // applied after it to win. The prefix `kq::` is needed because the member function of the same
    // name hides the free one.
    if (auto ids = member(question, "badge_ids")) kq::choose_badges(changed, *ids);
    set_badges(std::move(changed));
    co_return badges_view(*known, redeemed);
}

void Forum::show_badges(std::shared_ptr<Tab> tab) {
    // The task holds its own pointer to the tab, which keeps the tab alive while `read` waits.
    runtime.spawn([this, tab = std::move(tab)]() -> Task<> {
        co_await read();
        show_badges_on(tab);
        co_return Result<>();
    });
}

void Forum::show_badges_on(const std::shared_ptr<Tab>& tab) const {
    auto& session = tab->session;
    if (!session.is_connected()) return;
    // After a logout the text is "", which clears the badges in the session and on the server.
    auto text = known ? badges_text(known->shown()) : "";
    // The server does not report changes of the user's own badges. So store the new badges in the session
    // here.
    if (auto self = session.clients.find(session.own_clid);
        self && prop_text(*self, "client_badges") != text) {
        session.clients.set(session.own_clid, "client_badges", text);
        publish_session_state(*tab);
    }
    // The text is noted before it is sent, so a second call with the same badges sends nothing,
    // even while the first request is still running. After a login nothing is noted yet; nullopt
    // differs from "", so even an empty text is sent once.
    if (std::exchange(tab->of_login<ShownBadges>().text, text) == text) return;
    runtime.spawn([tab, text]() -> Task<> {
        auto told = co_await send_request(tab, "clientupdate", {{"client_badges", text}});
        if (!told) log_warning("[forum] client_badges sync failed: " + told.error().text);
        co_return Result<>();
    });
}

}  // namespace kq
