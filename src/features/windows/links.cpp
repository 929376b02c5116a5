#include "features/windows/links.h"

#include "base/folder_size.h"
#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "base/web_address.h"
#include "runtime/semaphore.h"

namespace kq {
namespace {

constexpr char browser[] = "url-preview";
// The preview is a window of this program that shows web sites. This is the limit for the data that all these
// sites together may store in the browser. Without a limit the data would stay on the disk for ever.
constexpr std::uint64_t most_stored = 512 << 20;
// A longer mail address would push the buttons of the question off the screen.
constexpr std::size_t longest_receiver = 200;

std::string for_log(std::string_view address) {
    auto scheme = address_scheme(address);
    return scheme.empty() ? "invalid" : scheme + ":";
}

std::string without_fragment(const std::string& address) {
    return address.substr(0, address.find('#'));
}

struct MailQuestion {
    bool is_open = false;
    // Before this time, the program does not ask again whether to open the mail program. A page may follow
    // mail links again and again, and the user needs time to close the page's window.
    Time next{};
};

std::string receiver_of(const std::string& mail) {
    return mail.substr(0, mail.find('?')).substr(std::string_view("mailto:").size());
}

bool has_plain_receiver(const std::string& mail) {
    auto receiver = receiver_of(mail);
    return !receiver.empty() && receiver.size() <= longest_receiver;
}

// Asks the user before it opens the mail program: a page can follow a link without a click.
Task<> offer_mail(Windows& windows, std::string address) {
    if (windows.of<MailQuestion>().is_open || windows.runtime.now() < windows.of<MailQuestion>().next)
        co_return Result<>();
    windows.of<MailQuestion>().is_open = true;
    auto open = lookup_translation("textMenu.openLink");
    auto chosen = co_await windows.desktop.show_message(
        {.window = browser,
         .title = "Browser",
         .text = lookup_translation("links.mail", {{"address", receiver_of(address)}}),
         .buttons = {open, lookup_translation("common.cancel")},
         .is_unasked = true});
    windows.of<MailQuestion>() = {.next = windows.runtime.now() + seconds(10)};
    if (chosen == open) open_outside(windows.runtime, windows.desktop, address);
    co_return Result<>();
}

// Lets the preview open only one link at a time. The preview window may take seconds to open. If the user
// clicked on a second link meanwhile, the program would not find this window yet, and would open another one.
struct PreviewOpens {
    Semaphore turns{1};
};

// Shows a web page in the preview window. Ignores addresses that the preview must not show.
Task<> show_web_page(Windows& windows, std::string text) {
    if (trim(text).empty()) co_return Result<>();
    auto address = outside_web_address(text);
    if (!address) {
        log_warning("[url-preview] blocked " + for_log(text) + " link");
        co_return Result<>();
    }

    auto turn = co_await windows.of<PreviewOpens>().turns.take(windows.runtime);
    auto world = preview_page(windows.data_dir,
                              [&windows](auto&&, auto&& link) { follow_preview_link(windows, link); });
    if (!windows.open.contains(browser))
        co_await windows.runtime.on_pool([&] { remove_largest(world.data_folder, most_stored); });
    if (auto state = co_await find_or_reserve(windows, browser)) {
        bool shown_already = without_fragment(state->address) == without_fragment(*address);
        windows.desktop.change_window(browser, {.address = shown_already ? state->address : *address});
        bring_to_front(windows, browser);
        co_return Result<>();
    }
    const WindowKind& kind = *windows.find_kind(browser);
    auto opened = co_await windows.desktop.open_window({.label = browser,
                                                        .world = std::move(world),
                                                        .page = *address,
                                                        .title = "Browser",
                                                        .size = kind.size,
                                                        .minimum_size = kind.minimum,
                                                        .background = kind.background,
                                                        .native_frame = true});
    if (!opened) windows.open.erase(browser);
    co_return opened;
}

void preview_link(Windows& windows, std::string address) {
    windows.runtime.spawn([&windows, address]() -> Task<> {
        if (auto shown = co_await show_web_page(windows, address); !shown)
            log_warning("[url-preview] " + shown.error().text);
        co_return Result<>();
    });
}

// Sets the title of the preview window. The host comes first, because the page cannot choose that.
void name_browser(Windows& windows, std::string title) {
    windows.runtime.spawn([&windows, title = std::string(trim(title))]() -> Task<> {
        auto state = co_await windows.desktop.window_state(browser);
        auto host = state ? address_host(state->address) : "";
        if (host.empty()) host = "Browser";
        windows.desktop.change_window(browser, {.title = title.empty() ? host : host + ": " + title});
        co_return Result<>();
    });
}

}  // namespace

void follow_preview_link(Windows& windows, const std::string& address) {
    if (auto accepted = outside_web_address(address))
        windows.desktop.change_window(browser, {.address = *accepted});
    else if (auto mail = plain_mail_address(address); mail && has_plain_receiver(*mail))
        windows.runtime.spawn(offer_mail(windows, *mail));
    else
        log_warning("[url-preview] blocked navigation to " + address_scheme(address) + ": link");
}

bool open_outside(Runtime& runtime, Desktop& desktop, std::string_view address) {
    address = trim(address);
    if (auto mail = plain_mail_address(address)) {
        desktop.open_with_system(*mail);
        return true;
    }
    auto block = [](std::string_view what) {
        log_warning("[open-external] blocked " + for_log(what) + " link");
        return false;
    };
    if (address.starts_with('/')) {
        runtime.spawn([&runtime, &desktop, path = std::string(address), block]() -> Task<> {
            bool is_folder = CO_TRY(co_await runtime.on_thread([path] {
                std::error_code ignored;
                return fs::is_directory(path, ignored);
            }));
            is_folder ? desktop.open_with_system(path) : void(block(path));
            co_return Result<>();
        });
        return true;
    }
    if (!is_web_address(address)) return block(address);
    desktop.open_with_system(std::string(address));
    return true;
}

void add_links(Router& router, Windows& windows) {
    windows.add({.label = browser,
                 .size = {1100, 720},
                 .minimum = {480, 360},
                 .background = "#ffffff",  // white, because web pages without a background colour expect that
                 .opened_by_feature = true,
                 .from_outside = true});
    windows.follow([&windows](const WindowEvent& event) {
        using Kind = WindowEvent::Kind;
        if (event.kind == Kind::link_preview) preview_link(windows, event.text);
        if (event.kind == Kind::title_changed && event.window == browser) name_browser(windows, event.text);
    });
    router.add("app:open-url-preview", [&windows](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await show_web_page(windows, text_or_member(request.payload, "url")));
        co_return Json{{"ok", true}};
    });
}

}  // namespace kq
