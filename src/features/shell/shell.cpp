/*
 * Connects the desktop's callbacks and the pages' requests with the parts that handle them, and
 * decides whether a start shows the main window. The constructor installs handlers that refer to
 * this object, so it must outlive them. What a page asks for runs as a task whose answer is passed
 * on later. Window events go to several parts in turn, and windows that have made requests are
 * remembered, so that farewells can be sent in their name once they are gone.
 */
#include "features/shell/shell.h"

#include <algorithm>

#include "base/log.h"
#include "features/windows/main_window.h"
#include "features/windows/view_preferences.h"
#include "platform/desktop_entry.h"

namespace kq {
namespace {

template <class T>
void answer_later(Runtime& runtime, Task<T> task, auto answer) {
    // The caller goes on at once, and `answer` is called when the task has its result. The lambda
    // must be mutable, since the task is moved out of it.
    runtime.spawn([task = std::move(task), answer = std::move(answer)]() mutable -> Task<> {
        answer(co_await std::move(task));
        co_return Result<>();
    });
}

}  // namespace

Shell::Shell(Router& router_, DesktopCallbacks& callbacks, Windows& windows_, std::string browser_version)
    : router(router_),
      windows(windows_),
      links(windows_),
      quit(windows_),
      tray(router_, windows_, quit),
      lost_page(windows_, quit),
      page_commands(windows_, links) {
    add_application_requests(router, windows, quit, links, std::move(browser_version));
    add_file_requests(router, windows.runtime, windows.desktop);

    callbacks.tray_event = [this](const TrayEvent& event) {
        if (event.tray.empty())
            tray.follow_tray_event(event);
        else
            page_commands.follow_tray_event(event);
    };
    callbacks.end_wanted = [this] { quit.leave(); };
    callbacks.window_event = [this](const WindowEvent& event) { handle_window_event(windows, event); };
    windows.follow([this](const WindowEvent& event) { follow_window_event(event); });
    windows.door->request = [this](IpcRequest request, auto answer) {
        askers.insert(request.window);
        answer_later(windows.runtime, router.dispatch(std::move(request)), std::move(answer));
    };
    windows.door->file = [this](FileRequest request, auto answer) {
        answer_later(windows.runtime, router.load(std::move(request)), std::move(answer));
    };
    windows.door->command = [this](IpcRequest command, auto answer) {
        answer_later(windows.runtime,
                     page_commands.call(std::move(command.window), std::move(command.channel),
                                        std::move(command.payload)),
                     std::move(answer));
    };
}

Task<> Shell::start(std::vector<std::string> arguments) {
    links.accept(arguments);
    CO_TRY(co_await restore_windows(windows));
    bool at_login = std::ranges::find(arguments, "--autostart") != arguments.end();
    // With a connect link the window is shown even at login.
    bool has_link = std::ranges::any_of(arguments, is_connect_link);
    if (at_login && !has_link) {
        auto hidden =
            co_await windows.runtime.on_pool([dir = windows.data_dir] { return starts_hidden(dir); });
        // Stays hidden only with a tray icon in place; a failed read of the setting counts as
        // "show".
        if (hidden.value_or(false) && co_await find_tray()) co_return Result<>();
    }
    bring_to_front(windows, "main");
    co_return Result<>();
}

// At login the desktop's panel may be later than the program.
boost::asio::awaitable<bool> Shell::find_tray() {
    // Looks every 200 ms for up to ten seconds, about 50 times. An icon that appears during the
    // last sleep still counts, as the flag is read again at the end.
    for (Time end = windows.runtime.now() + seconds(10);
         !windows.has_tray_icon && windows.runtime.now() < end;)
        co_await windows.runtime.sleep_for(milliseconds(200));
    co_return windows.has_tray_icon;
}

bool Shell::start_again(const std::vector<std::string>& arguments) {
    if (quit.is_leaving()) return false;
    links.accept(arguments);
    windows.runtime.spawn(focus_main_window(windows));
    return true;
}

Task<> Shell::register_with_desktop(std::string icon_png) {
    auto registered = co_await windows.runtime.on_pool([icon = std::move(icon_png)] {
        return register_program(program_file(), icon, {"tkqserver", "tlv2server", "fnm2server", "ostclient"});
    });
    if (!registered) log_warning("protocol registration: " + registered.error().text);
    co_return Result<>();
}

void Shell::follow_window_event(const WindowEvent& event) {
    quit.follow_window_event(event);
    lost_page.follow_window_event(event);
    page_commands.follow_window_event(event);
    bool is_gone = event.kind == WindowEvent::Kind::destroyed || event.kind == WindowEvent::Kind::page_died;
    // erase() yields 1 only for a window that has asked. So a page that dies and whose window is
    // destroyed afterwards gets its farewells once, unless it asks again in between. They go
    // straight to the router and thus do not enter the window into `askers` again.
    if (is_gone && askers.erase(event.window))
        for (const std::string& channel : farewells)
            answer_later(windows.runtime, router.dispatch(channel, nullptr, event.window), [](auto) {});
}

}  // namespace kq
