/*
 * Connects the administration features to the program: it registers their request handlers with
 * the router and declares their windows. add_admin calls add_admin_requests for the handlers that
 * need only the tabs, then adds the nickname requests, which need further services. The tools
 * without a window of their own open in "dialog-admin-tool", which adapt_tool_window adjusts each
 * time to the requested mode.
 */
#include "features/admin/admin.h"

#include "connection/server_nicknames.h"
#include "features/admin/own_nicknames.h"
#include "features/admin/privilege_key_wish.h"
#include "features/admin/requests.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

// Several administration tools share one window. This function sets the window's title and size for the
// requested tool.
void adapt_tool_window(WindowRequest& opening, const IpcRequest& request) {
    auto mode = dialog_parameter(request, "mode");
    bool is_form = mode == "complaintForm" || mode == "offlineMessageForm";
    // Only the two forms set this size. It lies above the window's minimum of 600 by 420, which is
    // declared in add_admin.
    if (is_form) opening.size_if_open = {620, 520};
    // The mode becomes part of the title's key only if it is in this list: "serverLog" gives
    // "adminTools.serverLog". With any other mode, `title_key` stays as it was.
    if (is_form || mode == "inbox" || mode == "serverLog" || mode == "complaints" ||
        mode == "tempPasswords" || mode == "permissionOverview")
        opening.title_key =
            mode == "offlineMessageForm" ? "adminTools.kq.offlineMessageForm" : "adminTools." + mode;
}

}  // namespace

void add_admin_requests(Router& router, TabRegistry& tabs) {
    // The list holds pointers so that the tables are not copied. A new table has no effect until
    // it is listed here. Each lambda copies its handler but refers to `tabs`, so the registry must
    // live as long as the router can call it.
    for (auto* requests :
         {&ban_requests, &privilege_key_requests, &complaint_requests, &offline_message_requests,
          &query_login_requests, &client_database_requests, &temporary_password_requests, &record_requests})
        for (auto [channel, handler] : *requests)
            router.add(channel, [&tabs, handler](IpcRequest& request) { return handler(tabs, request); });
    follow_privilege_key_wishes(tabs);
}

void add_admin(Program& program) {
    add_admin_requests(program.router, program.tabs);
    add_nickname_requests(program.router,
                          program.keep<OwnNicknames>(program.http, program.get<ServerNicknames>(),
                                                     program.get<AccountFile>(), program.services.nicknames));
    Windows& windows = program.windows;
    // The first pair is the window's size and the second its minimum, in the order that the named
    // fields of the last entry show.
    windows.add({"dialog-ban-list", {980, 640}, {680, 420}, "window.banList"});
    windows.add({"dialog-client-db", {980, 640}, {680, 420}, "window.clientDb"});
    windows.add({"dialog-privilege-keys", {900, 620}, {640, 420}, "window.privilegeKeys"});
    windows.add({"dialog-privilege-key-use", {520, 340}, {440, 280}, "window.privilegeKeyUse"});
    windows.add({"dialog-query-manage", {820, 600}, {600, 420}, "window.queryManage"});
    windows.add({.label = "dialog-admin-tool",
                 .size = {900, 640},
                 .minimum = {600, 420},
                 .title = "window.adminTool",
                 .adapt = adapt_tool_window});
}

}  // namespace kq
