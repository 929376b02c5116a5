/*
 * Adds the window for the public server list and the request that fetches the list over HTTP from
 * the configured service.
 */
#include "base/log.h"
#include "base/services.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "ipc/router.h"
#include "runtime/http.h"
#include "runtime/http_json.h"

namespace kq {

// The list of public servers, from an outside service.
void add_server_list(Program& program) {
    Router& router = program.router;
    // The handler runs after this function has returned, so it gets its own copies of the client
    // and the service address.
    const Http http = program.http;
    const std::string service = program.services.server_list;
    program.windows.add({.label = "server-list",
                         .size = {980, 620},
                         .minimum = {720, 420},
                         .title = "serverList.windowTitle",
                         .background = "#23272e"});
    router.add("weblist:list-servers", [http, service](IpcRequest&) -> Task<Json> {
        // A failed fetch does not fail the request: the page gets this empty list with "ok" set to
        // false.
        const Json nothing{{"ok", false}, {"servers", Json::array()}};
        auto address = service_url(service, "/api/servers");
        if (!address) co_return nothing;
        auto answer = co_await http_get_text(http, *address);
        if (answer) co_return std::move(*answer);
        log_warning("[server-list] " + answer.error().text);
        co_return nothing;
    });
}

}  // namespace kq
