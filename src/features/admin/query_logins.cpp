/*
 * Lists, creates and deletes query logins on the server to which the request's tab is connected.
 * Each handler reads its input, finds the connected tab, sends a command, and returns JSON for the
 * page or an error that has passed through explained. Creating a login can take two attempts, and
 * the error of the first one decides whether there is a second. The table at the end connects the
 * names of the requests with the handlers.
 */
#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/admin/requests.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/refusals.h"

namespace kq {
namespace {

// The kind of the error that try_to_create makes itself when no row contains a password.
// create_login needs it to tell this case from an answer that never came.
constexpr std::string_view no_password = "no-password";

// Returns null for a row without a login name, so that records_of leaves the row out.
Json login_record(const PropertyMap& row) {
    auto name = first_text(row, {"client_login_name", "username"});
    if (name.empty()) return nullptr;
    Json record{{"username", name}};
    put(record, "uniqueId", first_text(row, {"client_unique_identifier"}));
    put(record, "boundedServer", first_integer(row, {"client_bound_server"}));
    return record;
}

// Replaces two errors of the server by texts that fit the page: the user is not allowed to do this, or the
// login's name is already taken. Other errors stay the same.
Error explained(Error error, const char* when_not_allowed, std::string_view name = "") {
    auto kind = refusal_kind(error);
    if (kind == refusal::not_allowed) {
        // The server's own words go to the log here, because the page gets a translated text
        // instead.
        log_warning("[query] denied by server: " + error.text);
        return reworded(std::move(error), lookup_translation(when_not_allowed));
    }
    // The text quotes the name, so callers that pass none, like delete_login, get this error back
    // as it is.
    if (kind == refusal::name_taken && !name.empty())
        return reworded(std::move(error),
                        lookup_translation("queryManage.error.alreadyExists", {{"name", name}}));
    return error;
}

Task<Json> list_logins(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = co_await ask_for_records(tab, "querylist");
    if (!rows) co_return std::unexpected(explained(rows.error(), "queryManage.error.listPermission"));
    co_return records_of(*rows, login_record);
}

// Returns 0 if the id cannot be found out. create_login then makes no second attempt.
boost::asio::awaitable<std::int64_t> own_database_id(std::shared_ptr<Tab> tab) {
    auto id = own_client_database_id(tab->session);
    if (id > 0) co_return id;
    auto rows = co_await ask_for_records(tab, "whoami");
    // A failed request counts as an empty list. A row without a client id is read as -1, so it
    // does not match a client with the number 0.
    for (auto& row : rows.value_or(Rows()))
        if (first_integer(row, {"client_id"}, -1) == tab->session.own_clid)
            co_return first_integer(row, {"client_database_id"});
    co_return 0;
}

// Succeeds with the first row that contains a password, and logs the event just then. If there is
// no such row, the result is an error, even though the server reported none.
Task<Json> try_to_create(std::shared_ptr<Tab> tab, std::string name, Parameters params) {
    for (auto& row : CO_TRY(co_await send_if_logged_in(tab, "querycreate", std::move(params))))
        if (auto password = first_text(row, {"client_login_password"}); !password.empty()) {
            log_event(*tab, lookup_translation("log.queryCreated", {{"name", quoted_in_log(name)}}), "info");
            co_return Json{{"username", name}, {"password", password}};
        }
    co_return fail(lookup_translation("queryManage.error.noPassword"), no_password);
}

Task<Json> create_login(TabRegistry& tabs, IpcRequest& request) {
    auto name = trimmed_text_at(request.payload, "username");
    // Accepts 3 to 64 characters. Cutting to 64 changes only a longer name, and cutting to 2
    // leaves only a name of at most 2 unchanged. So "abc" passes, while "ab" and "" are refused.
    if (first_characters(name, 64) != name || first_characters(name, 2) == name)
        co_return fail(lookup_translation("queryManage.invalidUsername"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto own_id = co_await own_database_id(tab);

    auto created = co_await try_to_create(tab, name, {{"client_login_name", name}});
    if (!created && refusal_kind(created.error()) == refusal::not_allowed && own_id > 0) {
        // Some servers let users create a login only for themselves, and only if the request contains the
        // user's own id. So try again with that id. If the server refuses this, too, the user sees the first
        // error, which says that they may not create logins.
        auto second = co_await try_to_create(
            tab, name, {{"client_login_name", name}, {"cldbid", std::to_string(own_id)}});
        // An error without a server code is not a refusal, so it is unknown whether the login
        // exists now. The user must see this error instead of the first one.
        bool is_lost = !second && !second.error().server_code && second.error().kind != no_password;
        if (second || is_lost) created = std::move(second);
    }
    if (created) co_return created;
    co_return std::unexpected(explained(created.error(), "queryManage.error.createPermission", name));
}

Task<Json> delete_login(TabRegistry& tabs, IpcRequest& request) {
    auto name = CO_TRY(required_text(request, "username"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto deleted = co_await send_if_logged_in(tab, "querydelete", {{"client_login_name", name}});
    if (!deleted) co_return std::unexpected(explained(deleted.error(), "queryManage.error.deletePermission"));
    log_event(*tab, lookup_translation("log.queryDeleted", {{"name", quoted_in_log(name)}}), "info");
    co_return nullptr;
}

}  // namespace

const AdminRequests query_login_requests = {
    {"connection:list-queries", list_logins},
    {"connection:create-query", create_login},
    {"connection:delete-query", delete_login},
};

}  // namespace kq
