#include <set>

#include "base/text.h"
#include "base/translations.h"
#include "features/admin/people.h"
#include "features/admin/requests.h"
#include "session/current_tab.h"
#include "session/event_log.h"

namespace kq {
namespace {

constexpr std::size_t most_listed = 2000, most_received = 4000, most_found = 50;
constexpr std::int64_t largest_page = 200;
constexpr Names id_names{"cldbid", "client_database_id", "cdb_id"};

Json person_record(const PropertyMap& row) {
    auto id = first_integer(row, id_names, -1);
    if (id < 1) return nullptr;
    auto trimmed = [&](Names names) { return std::string(trim(first_text(row, names))); };
    Json record{{"clientDatabaseId", id},
                {"nickname", first_line(row, {"client_nickname", "nickname"})},
                {"uniqueId", trimmed({"client_unique_identifier", "uid"})},
                {"created", first_integer(row, {"client_created", "created"})},
                {"lastConnected", first_integer(row, {"client_lastconnected", "lastconnected"})},
                {"totalConnections", first_integer(row, {"client_totalconnections", "totalconnections"})}};
    put(record, "lastIp", trimmed({"client_lastip", "lastip"}));
    put(record, "description", trimmed({"client_description"}));
    return record;
}

Task<Json> list_people(TabRegistry& tabs, IpcRequest& request) {
    auto size = std::clamp(lenient_integer_at(request.payload, "duration").value_or(largest_page),
                           std::int64_t(1), largest_page);
    auto start = std::clamp(lenient_integer_at(request.payload, "start").value_or(0), std::int64_t(0),
                            std::numeric_limits<std::int64_t>::max() / 2);
    auto tab = CO_TRY(connected_tab(tabs, request));
    Json people = Json::array();
    std::set<std::int64_t> seen;
    // The server sends the list in pages, and "start" selects the page. A server that ignores "start" would
    // send the same page for ever. So the number of received entries is limited, too.
    for (std::size_t received = 0; people.size() < most_listed && received < most_received;) {
        auto rows = CO_TRY(co_await ask_for_list(
            tab, "clientdblist", {{"start", std::to_string(start)}, {"duration", std::to_string(size)}}));
        auto page = records_of(rows, person_record);
        for (auto& person : page)
            if (seen.insert(person["clientDatabaseId"].get<std::int64_t>()).second) people.push_back(person);
        if (std::int64_t(page.size()) < size) break;
        received += page.size();
        start += size;
    }
    co_return people;
}

// Reads a person's entry in the server's client database; null if there is none.
Task<Json> find_person(std::shared_ptr<Tab> tab, std::int64_t id) {
    auto wanted = std::to_string(id);
    auto rows = CO_TRY(co_await ask_for_records(tab, "clientdbinfo", {{"cldbid", wanted}}));
    for (auto& row : rows)
        if (first_integer(row, id_names, id) == id) {
            row["cldbid"] = wanted;
            co_return person_record(row);
        }
    co_return nullptr;
}

Task<Json> search(TabRegistry& tabs, IpcRequest& request) {
    auto pattern = trimmed_text_at(request.payload, "pattern");
    if (pattern.empty()) co_return Json::array();
    std::vector<std::string> switches;
    if (request.flag("byUniqueId")) switches.emplace_back("uid");
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_records(tab, "clientdbfind", {{"pattern", pattern}}, switches));
    Json people = Json::array();
    std::set<std::int64_t> seen;
    for (auto& row : rows) {
        auto id = first_integer(row, id_names);
        if (id < 1 || !seen.insert(id).second) continue;
        if (seen.size() > most_found) break;
        if (auto person = CO_TRY(co_await find_person(tab, id)); !person.is_null()) people.push_back(person);
    }
    co_return people;
}

Task<Json> get_person(TabRegistry& tabs, IpcRequest& request) {
    auto id = CO_TRY(required_number(request, "clientDatabaseId"));
    auto tab = CO_TRY(connected_tab(tabs, request));
    co_return co_await find_person(tab, id);
}

Task<Json> delete_person(TabRegistry& tabs, IpcRequest& request) {
    auto id = std::to_string(CO_TRY(required_number(request, "clientDatabaseId")));
    auto tab = CO_TRY(connected_tab(tabs, request));
    CO_TRY(co_await send_if_logged_in(tab, "clientdbdelete", {{"cldbid", id}}));
    log_event(*tab, lookup_translation("log.databaseEntryDeleted", {{"id", id}}), "info");
    co_return nullptr;
}

}  // namespace

boost::asio::awaitable<std::string> name_of_person(std::shared_ptr<Tab> tab, std::string unique_id) {
    if (unique_id.empty()) co_return "";
    auto rows = co_await ask_for_records(tab, "clientgetnamefromuid", {{"cluid", unique_id}});
    if (!rows || rows->empty()) co_return unique_id;
    auto row =
        std::ranges::find_if(*rows, [&](auto& other) { return first_text(other, {"cluid"}) == unique_id; });
    co_return first_line(row == rows->end() ? rows->front() : *row, {"name", "client_nickname"}, unique_id);
}

const AdminRequests client_database_requests = {
    {"connection:list-client-db", list_people},
    {"connection:find-client-db", search},
    {"connection:get-client-db-info", get_person},
    {"connection:delete-client-db", delete_person},
};

}  // namespace kq
