#include "features/windows/links.h"

#include "base/log.h"
#include "base/text.h"
#include "base/web_address.h"
#include "features/windows/video_popouts.h"

namespace kq {
namespace {

constexpr char browser[] = "url-preview";

std::string for_log(std::string_view address) {
    auto scheme = address_scheme(address);
    return scheme.empty() ? "invalid" : scheme + ":";
}

std::string without_fragment(const std::string& address) {
    return address.substr(0, address.find('#'));
}

// An address that it does not show is no error.
Task<> show_web_page(Windows& windows, std::string text) {
    if (trim(text).empty()) co_return Result<>();
    auto address = outside_web_address(text);
    if (!address) {
        log_warning("[url-preview] blocked " + for_log(text) + " link");
        co_return Result<>();
    }

    if (auto state = co_await find_or_reserve(windows, browser)) {
        bool shown_already = without_fragment(state->address) == without_fragment(*address);
        windows.desktop.change_window(browser, {.address = shown_already ? state->address : *address});
        bring_to_front(windows, browser);
        co_return Result<>();
    }
    const WindowKind& kind = *find_window_kind(browser);
    auto opened =
        co_await windows.desktop.open_window({.label = browser,
                                              .page = *address,
                                              .title = "Browser",
                                              .size = kind.size,
                                              .minimum_size = kind.minimum,
                                              .background = std::string(kind.background),
                                              .native_frame = true,
                                              .outside = true,
                                              .data_folder = windows.data_dir / browser,
                                              .may_load = [](const std::string& next) {
                                                  return next == "about:blank" || outside_web_address(next);
                                              }});
    if (!opened) windows.open.erase(browser);
    co_return opened;
}

// A link by which the page of a window wants to leave.
void follow_link(Windows& windows, std::string address) {
    auto scheme = address_scheme(address);
    if (scheme == "mailto") {
        open_outside(windows.desktop, address);
    } else if (scheme == "http" || scheme == "https") {
        windows.runtime.spawn([&windows, address]() -> Task<> {
            if (auto shown = co_await show_web_page(windows, address); !shown)
                log_warning("[url-preview] " + shown.error().text);
            co_return Result<>();
        });
    } else if (!scheme.empty()) {
        log_warning("[links] blocked " + scheme + ": link");
    }
}

// The same for the browser window's page.
void follow_browser_link(Windows& windows, std::string address) {
    if (auto accepted = outside_web_address(address))
        windows.desktop.change_window(browser, {.address = *accepted});
    else if (auto scheme = address_scheme(address); scheme == "mailto")
        open_outside(windows.desktop, address);
    else
        log_warning("[url-preview] blocked navigation to " + scheme + ": link");
}

}  // namespace

void open_outside(Desktop& desktop, std::string_view address) {
    address = trim(address);
    auto scheme = address_scheme(address);
    std::error_code ignored;
    if (scheme == "http" || scheme == "https" || scheme == "mailto" ||
        (address.starts_with('/') && fs::is_directory(address, ignored)))
        desktop.open_with_system(std::string(address));
    else
        log_warning("[open-external] blocked " + for_log(address) + " link");
}

void add_links(Router& router, Windows& windows) {
    windows.follow([&windows](const WindowEvent& event) {
        using Kind = WindowEvent::Kind;
        if (event.window == browser) {
            if (event.kind == Kind::outside_link) follow_browser_link(windows, event.text);
            if (event.kind == Kind::title_changed) {
                auto title = trim(event.text);
                windows.desktop.change_window(browser,
                                              {.title = title.empty() ? "Browser" : std::string(title)});
            }
        } else if (event.kind == Kind::outside_link && !is_video_popout(event.window)) {
            follow_link(windows, event.text);
        }
    });
    router.add("app:open-url-preview", [&windows](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await show_web_page(windows, text_or_member(request.payload, "url")));
        co_return Json{{"ok", true}};
    });
}

}  // namespace kq
