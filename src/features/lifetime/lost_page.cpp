#include "features/lifetime/lost_page.h"

#include "base/build_info.h"
#include "base/log.h"
#include "base/translations.h"

namespace kq {
namespace {

// After a crash, the main window's page is loaded again automatically, which takes a second or two. If the
// page is still missing after this time, the program shows a dialog.
constexpr seconds patience{4};
// time for the page to load after the user has chosen to load it again
constexpr seconds patience_with_user{10};

}  // namespace

void LostPage::follow_window_event(const WindowEvent& event) {
    if (event.window != "main") return;
    if (event.kind == WindowEvent::Kind::page_loaded && std::exchange(lost, false) && asks)
        windows.desktop.take_back_messages("main");
    if (event.kind == WindowEvent::Kind::page_died && !std::exchange(lost, true) && !asks)
        windows.runtime.spawn(replace_page());
}

Task<> LostPage::replace_page() {
    asks = true;
    co_await windows.runtime.sleep_for(patience);
    while (lost) {
        log_warning("[main] the page does not come back: the microphone is closed");
        if (close_microphone) close_microphone();
        const auto again = lookup_translation("lostPage.again"), leave = lookup_translation("lostPage.quit");
        auto chosen = co_await windows.desktop.show_message(
            {.kind = MessageDialog::Kind::warning,
             .window = "main",
             .title = std::string(product_name),
             .text = lookup_translation("lostPage.text"),
             .buttons = {again, leave, lookup_translation("lostPage.wait")}});
        if (chosen == leave) quit.leave();
        if (chosen.empty() && !lost) emit_event(windows.events, "app:on-lost-page-back", nullptr);
        if (chosen != again || !lost) break;
        bring_to_front(windows, "main");
        // Gives the page time to load. If the browser cannot load it, the user is asked again.
        co_await windows.runtime.sleep_for(patience_with_user);
    }
    asks = false;
    co_return Result<>();
}

}  // namespace kq
