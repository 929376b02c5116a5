#include "session/registry.h"

#include <algorithm>

#include "session/mute.h"

namespace kq {

Tab::Tab(TabRegistry& tabs, std::string id) : registry(tabs) {
    session.id = std::move(id);
    login.end_with(scope);
}

void Tab::begin_login() {
    login.end();
    login = Scope();
    login.end_with(scope);
    for (auto& renew : std::exchange(used_by_login, {})) renew();
}

TabRegistry::TabRegistry(Runtime& runtime_, Events& events_, Settings& settings_)
    : runtime(runtime_),
      events(events_),
      settings(settings_),
      data_dir(settings.folder),
      preferred(load_mute_preference(data_dir)),
      keep_preferred(settings.keeper.file<MuteState>(
          [folder = data_dir](const MuteState& state) { return store_mute_preference(folder, state); })) {}

std::string state_text(TabState state) {
    switch (state) {
        case TabState::connecting:
            return "connecting";
        case TabState::connected:
            return "connected";
        case TabState::reconnecting:
            return "reconnecting";
        case TabState::disconnected:
            return "disconnected";
        case TabState::error:
            return "error";
    }
    return "";
}

std::shared_ptr<Tab> TabRegistry::find(const std::string& id) const {
    auto found = std::ranges::find(tabs, id, [](auto& tab) -> auto& { return tab->session.id; });
    return found == tabs.end() ? nullptr : *found;
}

std::shared_ptr<Tab> TabRegistry::active_tab() const {
    return active ? find(*active) : nullptr;
}

void emit_tab_event(Tab& tab, const std::string& event, Json payload) {
    if (tab.is_closed()) return;
    payload["connectionId"] = tab.session.id;
    emit_event(tab.registry.events, event, std::move(payload));
}

}  // namespace kq
