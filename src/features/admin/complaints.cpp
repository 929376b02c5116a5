#include "features/admin/requests.h"
#include "session/current_tab.h"

namespace kq {
namespace {

Json complaint_record(const PropertyMap& row) {
    return {{"targetDatabaseId", first_integer(row, {"tcldbid"})},
            {"targetName", first_line(row, {"tname"}, "Unbekannt")},
            {"fromDatabaseId", first_integer(row, {"fcldbid"})},
            {"fromName", first_line(row, {"fname"}, "Unbekannt")},
            {"message", first_text(row, {"message"})},
            {"timestamp", first_integer(row, {"timestamp"})}};
}

Task<Json> list_complaints(TabRegistry& tabs, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(tabs, request));
    Parameters params;
    if (auto target = lenient_integer_at(request.payload, "targetDatabaseId").value_or(0); target > 0)
        params.emplace_back("tcldbid", std::to_string(target));
    co_return records_of(CO_TRY(co_await ask_for_records(tab, "complainlist", std::move(params))),
                         complaint_record);
}

Task<Json> add_complaint(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(required_number(request, "targetDatabaseId"));
    auto message = CO_TRY(required_text(request, "message"));
    co_return co_await carry_out(tabs, request, "complainadd",
                                 {{"tcldbid", std::to_string(target)}, {"message", message}});
}

Task<Json> delete_complaint(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(required_number(request, "targetDatabaseId"));
    auto from = CO_TRY(required_number(request, "fromDatabaseId"));
    co_return co_await carry_out(tabs, request, "complaindel",
                                 {{"tcldbid", std::to_string(target)}, {"fcldbid", std::to_string(from)}});
}

Task<Json> delete_complaints(TabRegistry& tabs, IpcRequest& request) {
    auto target = CO_TRY(required_number(request, "targetDatabaseId"));
    co_return co_await carry_out(tabs, request, "complaindelall", {{"tcldbid", std::to_string(target)}});
}

}  // namespace

const AdminRequests complaint_requests = {
    {"connection:list-complaints", list_complaints},
    {"connection:add-complaint", add_complaint},
    {"connection:delete-complaint", delete_complaint},
    {"connection:delete-complaints", delete_complaints},
};

}  // namespace kq
