/*
 * Answers two requests with data that the server has recorded. The permission overview turns each
 * row into a JSON entry. The server log turns each row into a line of text, built from its time, a
 * level guessed from the action, and the remaining properties. Both handlers correct optional
 * numbers that are out of range instead of refusing them.
 */
#include <fmt/chrono.h>

#include <map>

#include "base/numbers.h"
#include "base/text.h"
#include "features/admin/requests.h"
#include "session/current_tab.h"
#include "session/properties.h"

// Requests for the server's log, and for an overview of a person's permissions: from which group or channel
// each of them comes.

namespace kq {
namespace {

Json overview_entry(const PropertyMap& row) {
    constexpr std::int64_t grant = 1 << 15;  // this bit marks the right to give the permission to others
    // The number holds two facts. For example, 32773 is 32768 + 5: permission 5 with the grant bit
    // set.
    auto permission = first_integer(row, {"p"});
    return {{"type", first_integer(row, {"t"})},
            {"id1", first_integer(row, {"id1"})},
            {"id2", first_integer(row, {"id2"})},
            {"permissionId", permission & ~grant},
            {"value", json_number(number_of(row, "v", 0))},
            {"negated", first_text(row, {"n"}) == "1"},
            {"skip", first_text(row, {"s"}) == "1"},
            {"granted", (permission & grant) != 0}};
}

Task<Json> permission_overview(TabRegistry& tabs, IpcRequest& request) {
    auto person = CO_TRY(required_number(request, "clientDatabaseId"));
    // A missing or negative channel becomes 0.
    auto channel = std::max(lenient_integer_at(request.payload, "channelId").value_or(0), std::int64_t(0));
    auto tab = CO_TRY(connected_tab(tabs, request));
    auto rows = CO_TRY(co_await ask_for_records(
        tab, "permoverview", {{"cldbid", std::to_string(person)}, {"cid", std::to_string(channel)}}));
    co_return records_of(rows, overview_entry);
}

std::string utc_time(std::int64_t milliseconds) {
    using namespace std::chrono;
    // The first millisecond after the year 9999. From there on, the year would need five digits.
    constexpr auto year_9999 = 253'402'300'800'000;
    if (milliseconds <= 0 || milliseconds >= year_9999) return "";
    auto moment = sys_time<std::chrono::milliseconds>(std::chrono::milliseconds(milliseconds));
    // The time is cut to whole seconds so that %S adds no fraction of its own. 1500 gives
    // "1970-01-01 00:00:01.500".
    return fmt::format("{:%Y-%m-%d %H:%M:%S}.{:03}", floor<seconds>(moment), milliseconds % 1000);
}

// Looks for the words anywhere in the action. The words for errors come first, so "kick warning"
// is an ERROR.
std::string_view level_of(std::string_view action) {
    auto text = ascii_lower(action);
    for (auto word : {"error", "failed", "ban", "kick"})
        if (text.contains(word)) return "ERROR";
    return text.contains("warn") ? "WARN" : "INFO";
}

std::string log_line(const PropertyMap& row) {
    auto action = first_text(row, {"action"}), name = first_text(row, {"invoker_nickname"});
    auto line =
        fmt::format("[{}][{}] {}", utc_time(first_integer(row, {"timestamp"})), level_of(action), action);
    if (!name.empty()) line += " — " + name;
    // The map sorts the remaining properties by key, so that their order does not depend on the
    // row. An action "Client joined" by Ann with cid 7 ends in "Client joined — Ann cid=7".
    for (auto& [key, value] : std::map(row.begin(), row.end()))
        if (!value.empty() && key != "sid" && key != "action" && key != "timestamp" &&
            key != "invoker_nickname" && key != "invoker_database_id")
            line += " " + key + "=" + value;
    return line;
}

Task<Json> server_log(TabRegistry& tabs, IpcRequest& request) {
    auto limit = std::clamp(lenient_integer_at(request.payload, "lines").value_or(100), std::int64_t(1),
                            std::int64_t(1000));
    Parameters params{{"limit", std::to_string(limit)}, {"instance", request.flag("instance") ? "1" : "0"}};
    // The end lies one before the given position, so that the entry at that position is not sent
    // again: 5000 asks for entries up to 4999. Without a position, no end is sent.
    if (auto begin = lenient_integer_at(request.payload, "beginPosition").value_or(-1); begin >= 0)
        params.emplace_back("end", std::to_string(std::max(begin - 1, std::int64_t(0))));
    auto tab = CO_TRY(connected_tab(tabs, request));
    Json lines = Json::array();
    std::int64_t oldest = 0;
    // Uses ask_for_list directly, because ask_for_records would remove entries that are exactly
    // alike.
    for (auto& row : CO_TRY(co_await ask_for_list(tab, "logquery", std::move(params)))) {
        auto time = first_integer(row, {"timestamp"});
        // Rows without a time are ignored here. If no row has one, the position stays 0.
        if (time > 0 && (!oldest || time < oldest)) oldest = time;
        lines.push_back(log_line(row));
    }
    co_return Json{{"lines", lines}, {"lastPosition", oldest}, {"fileSize", 0}};
}

}  // namespace

const AdminRequests record_requests = {
    {"connection:get-permission-overview", permission_overview},
    {"connection:view-server-log", server_log},
};

}  // namespace kq
