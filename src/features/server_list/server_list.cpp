#include "features/server_list/server_list.h"

#include "base/log.h"
#include "base/settings.h"
#include "runtime/http_json.h"

namespace kq {

void add_server_list(Router& router, Http http, std::string service) {
    router.add("weblist:has-service",
               [there = !service.empty()](IpcRequest&) -> Task<Json> { co_return there; });
    router.add("weblist:list-servers", [http, service](IpcRequest&) -> Task<Json> {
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
