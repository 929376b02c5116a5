#include "session/server_id.h"

#include "base/file_name_from.h"
#include "protocol/identity.h"
#include "session/registry.h"

namespace kq {

std::string own_server_id(Tab& tab, std::string told) {
    auto& [key, ids] = tab.of<ProvenServer>();
    if (key.empty() || told.empty()) return told;
    auto name = file_name_from(told);
    auto owner = ids.find(name);
    // `told` is the unique id that the server has reported. Find out whether it already belongs to another
    // server. If no known server uses it, also check the servers to which the other open tabs are connected.
    auto is_of_another = [&](const std::shared_ptr<Tab>& other) {
        auto& other_key = other->of<ProvenServer>().key;
        return !other_key.empty() && other_key != key && file_name_from(other->session.server_uid) == name;
    };
    bool is_taken =
        owner != ids.end() ? owner->second != key : std::ranges::any_of(tab.registry.tabs, is_of_another);
    return is_taken ? told + "~" + unique_id_of(key) : told;
}

}  // namespace kq
