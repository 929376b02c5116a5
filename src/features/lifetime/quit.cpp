#include "features/lifetime/quit.h"

#include <algorithm>

#include "session/registry.h"

namespace kq {

void Quit::request() {
    if (asked || leaving) return;
    auto is_live = [](auto& tab) { return tab->session.is_live(); };
    if (!page_answers || std::ranges::none_of(windows.tabs.tabs, is_live)) return leave();
    asked = true;
    bring_to_front(windows, "main");
    emit_event(windows.events, "app:on-quit-confirm", nullptr);
}

void Quit::answer(bool quit) {
    asked = false;
    if (quit) leave();
}

void Quit::leave() {
    if (std::exchange(leaving, true)) return;
    windows.runtime.spawn([this]() -> Task<> {
        co_await windows.desktop.set_tray("", std::nullopt);
        windows.desktop.quit();
        co_return Result<>();
    });
}

void Quit::follow_window_event(const WindowEvent& event) {
    if (event.window != "main") return;
    if (event.kind == WindowEvent::Kind::close_requested) request();
    if (event.kind == WindowEvent::Kind::page_loaded || event.kind == WindowEvent::Kind::page_died) {
        page_answers = event.kind == WindowEvent::Kind::page_loaded;
        asked = false;  // the page that was asked is gone
    }
}

}  // namespace kq
