/*
 * Serves the window in which the user edits a server's settings. One request reads the known
 * properties, fetches missing ones from the server, and turns them into a form. The other turns
 * the changed fields into a "serveredit" command and, once the server has accepted it, brings the
 * tab's own properties up to date. Both work on the tab that the request leads to.
 */
#include "base/translations.h"
#include "features/features.h"
#include "features/info/panel.h"
#include "features/program.h"
#include "features/server_form/server_form.h"
#include "features/windows/windows.h"
#include "session/current_tab.h"
#include "session/event_log.h"
#include "session/server_properties.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// Returns null if there is no connected tab. One property stands for the whole group that the
// login leaves out: if it is there, nothing is requested.
Task<Json> editable_properties(const Info& info, IpcRequest& request) {
    auto tab = find_current_tab(info.tabs, request);
    if (!tab || !tab->session.is_connected()) co_return nullptr;
    auto& server = tab->of_login<InfoState>().server;
    // At the login, the server has sent only some of the server's settings. So request the others if they are
    // missing.
    if (!server.contains("virtualserver_antiflood_points_tick_reduce"))
        for (const auto& row : CO_TRY(co_await send_request(tab, "servergetvariables", {}, {}, 8s)))
            keep_server_properties(*tab, row);
    co_return server_form(server, tab->session.server_name);
}

Task<Json> edit_server(const Info& info, IpcRequest& request) {
    auto tab = CO_TRY(connected_tab(info.tabs, request));
    // The form is checked before anything is sent, so a form without usable changes never reaches
    // the server.
    auto changes = CO_TRY(server_changes(request.payload));
    auto reply = co_await send_request(tab, "serveredit", changes);
    if (!reply)
        co_return std::unexpected(reworded(reply.error(), "failure.serverEdit", {{"reason", reply.error()}}));
    // This runs only after the server has accepted the command. After a refusal the function has
    // already returned, and the tab keeps its old properties.
    PropertyMap properties(changes.begin(), changes.end());
    keep_server_properties(*tab, properties);
    apply_server_properties(*tab, properties);
    log_event(*tab, lookup_translation("log.serverEdited"), "info");
    co_return nullptr;
}

const InfoRequests requests = {
    {"connection:get-editable-server-properties", editable_properties},
    {"connection:edit-server", edit_server},
};

}  // namespace

void add_server_form_requests(Router& router, const Info& info) {
    add_requests(router, info, requests);
}

void add_server_form(Program& program) {
    add_server_form_requests(program.router, program.get<Info>());
    program.windows.add({.label = "server-edit",
                         .size = {680, 460},
                         .minimum = {560, 340},
                         .title = "serverEdit.windowTitle",
                         .for_server = true,
                         .background = "#28282e"});
}

}  // namespace kq
