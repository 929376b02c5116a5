#include "features/admin/privilege_key_wish.h"

#include "base/text.h"
#include "session/properties.h"

namespace kq {
namespace {

struct PrivilegeKeyWish {
    bool told = false;
};

bool asks_for_key(const PropertyMap& server) {
    auto word = ascii_lower(trim(prop_text(server, "virtualserver_ask_for_privilegekey")));
    return word == "1" || word == "true";
}

void tell_wish_once(Tab& tab, const Command& command) {
    auto& wish = tab.of_login<PrivilegeKeyWish>();
    if (wish.told || tab.session.opened_with_key || !asks_for_key(command.params)) return;
    wish.told = true;
    emit_tab_event(tab, "connection:on-privilege-key-requested", {{"serverName", tab.session.server_name}});
}

}  // namespace

void follow_privilege_key_wishes(TabRegistry& tabs) {
    for (auto news : {"initserver", "notifyserveredited"}) tabs.follow(news, tell_wish_once);
}

}  // namespace kq
