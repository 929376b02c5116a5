/*
 * Wires connecting to servers into the program. An address goes through the connections' resolve
 * hook to the AddressResolver, which asks the ServerNicknames through a callback of its own. The
 * remaining steps register the requests and windows for connecting, and put leaving all servers in
 * front of the last tasks that are registered so far.
 */
#include "base/build_info.h"
#include "connection/connections.h"
#include "connection/server_address.h"
#include "connection/server_nicknames.h"
#include "features/features.h"
#include "features/program.h"
#include "features/server/server_requests.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

void add_connect_window(Windows& windows) {
    windows.add({.label = "connect",
                 .size = {660, 150},
                 .minimum = {560, 140},
                 .title = "connect.title",
                 .background = "#23272e",
                 .opened_by_feature = true});
    windows.router.add("app:open-connect-window", [&windows](IpcRequest&) -> Task<Json> {
        auto opening = window_request(windows, "connect");
        opening.owned_by_main = true;
        CO_TRY(co_await open_window(windows, std::move(opening)));
        co_return nullptr;
    });
}

}  // namespace

void add_server(Program& program) {
    // Both objects are used after this function has returned, because the two callbacks below hold
    // references to them. So they cannot be local variables here. The nicknames come first because
    // the resolver's callback refers to them.
    auto& nicknames = program.keep<ServerNicknames>(program.runtime, program.http, program.data,
                                                    program.services.nicknames);
    auto& addresses = program.keep<AddressResolver>(
        program.runtime, [&nicknames](std::string name) { return nicknames.address_of(std::move(name)); });
    program.connections.resolve = [&addresses](std::string address) {
        return addresses.resolve(std::move(address));
    };
    // When the program ends, the first task is to leave all servers. The other tasks can take long, for
    // example to store a long recording, and nobody must hear the user meanwhile.
    program.last_tasks.insert(program.last_tasks.begin(),
                              [&] { return leave_all_servers(program.connections); });
    // The version is copied into a string, because add_connect_request takes it by value.
    add_connect_request(program.router, program.connections, std::string(client_version));
    add_tab_requests(program.router, program.tabs);
    add_connect_window(program.windows);
    add_favourites(program);
    program.windows.add({"dialog-invite-friend", {520, 220}, {420, 200}, "window.inviteFriend"});
}

}  // namespace kq
