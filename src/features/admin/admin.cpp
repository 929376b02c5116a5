#include "features/admin/admin.h"

#include "features/admin/privilege_key_wish.h"
#include "features/admin/requests.h"

namespace kq {

void add_admin_requests(Router& router, TabRegistry& tabs) {
    for (auto* requests :
         {&ban_requests, &privilege_key_requests, &complaint_requests, &offline_message_requests,
          &query_login_requests, &client_database_requests, &temporary_password_requests, &record_requests})
        for (auto [channel, handler] : *requests)
            router.add(channel, [&tabs, handler](IpcRequest& request) { return handler(tabs, request); });
    follow_privilege_key_wishes(tabs);
}

}  // namespace kq
