/*
 * Lists, creates and deletes the server's temporary passwords. Listing turns the server's rows
 * into records, while the other two handlers check their input and leave the rest to carry_out.
 */
#include "features/admin/requests.h"
#include "session/current_tab.h"

namespace kq {
namespace {

// Every member is present, with "" or 0 where the row has no such property. The creator's name
// goes through first_line because people choose their names themselves.
Json password_record(const PropertyMap& row) {
    return {{"password", first_text(row, {"pw_clear"})}, {"description", first_text(row, {"desc"})},
            {"creatorUid", first_text(row, {"uid"})},    {"creatorName", first_line(row, {"nickname"})},
            {"start", first_integer(row, {"start"})},    {"end", first_integer(row, {"end"})},
            {"channelId", first_integer(row, {"tcid"})}};
}

Task<Json> list_passwords(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    co_return records_of(CO_TRY(co_await ask_for_records(tab, "servertemppasswordlist")), password_record);
}

Task<Json> create_password(TabRegistry& tabs, IpcRequest& request) {
    auto password = CO_TRY(required_text(request, "password"));
    // The duration must be at least 1 second, which is the default minimum of required_number.
    auto duration = CO_TRY(required_number(request, "durationSeconds"));
    // The channel is optional. A missing or negative one is sent as 0.
    auto channel = lenient_integer_at(request.payload, "channelId").value_or(0);
    co_return co_await carry_out(tabs, request, "servertemppasswordadd",
                                 {{"pw", password},
                                  {"desc", request.text("description")},
                                  {"duration", std::to_string(duration)},
                                  {"tcid", std::to_string(std::max(channel, std::int64_t(0)))},
                                  {"tcpw", request.text("channelPassword")}});
}

// The password itself tells the server which entry to delete, so an empty one is refused before
// anything is sent.
Task<Json> delete_password(TabRegistry& tabs, IpcRequest& request) {
    auto password = CO_TRY(required_text(request, "password"));
    co_return co_await carry_out(tabs, request, "servertemppassworddel", {{"pw", password}});
}

}  // namespace

const AdminRequests temporary_password_requests = {
    {"connection:list-temporary-server-passwords", list_passwords},
    {"connection:create-temporary-server-password", create_password},
    {"connection:delete-temporary-server-password", delete_password},
};

}  // namespace kq
