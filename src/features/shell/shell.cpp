#include "features/shell/shell.h"

#include <algorithm>

#include "features/windows/view_preferences.h"

namespace kq {

Shell::Shell(Router& router, Windows& windows_, std::string browser_version)
    : windows(windows_), links(windows_), quit(windows_), page_commands(windows_, links) {
    add_application_requests(router, windows, quit, links, std::move(browser_version));
    add_file_requests(router, windows.runtime, windows.desktop);
    add_menu_requests(router, windows.desktop);
}

Task<> Shell::start(std::vector<std::string> arguments) {
    links.accept(arguments);
    CO_TRY(co_await restore_windows(windows));
    bool at_login = std::ranges::find(arguments, "--autostart") != arguments.end();
    bool has_link = std::ranges::any_of(arguments, is_connect_link);
    if (at_login && !has_link && windows.has_tray_icon) {
        auto hidden =
            co_await windows.runtime.on_pool([dir = windows.data_dir] { return starts_hidden(dir); });
        if (hidden.value_or(false)) co_return Result<>();
    }
    bring_to_front(windows, "main");
    co_return Result<>();
}

void Shell::start_again(const std::vector<std::string>& arguments) {
    links.accept(arguments);
    windows.runtime.spawn(focus_main_window(windows));
}

void Shell::follow_window_event(const WindowEvent& event) {
    kq::follow_window_event(windows, event);
    quit.follow_window_event(event);
    page_commands.follow_window_event(event);
}

}  // namespace kq
