#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/channel_tree_window.h"
#include "features/windows/links.h"
#include "features/windows/main_window.h"
#include "features/windows/run_with_callback.h"
#include "features/windows/video_popouts.h"
#include "features/windows/view_preferences.h"
#include "features/windows/windows.h"
#include "session/registry.h"

namespace kq {
namespace {

const Json ok{{"ok", true}};

// Returns the name of a settings page. The page "microphone" was called "audio" in earlier versions, so this
// name still works.
std::string settings_page(const Json& payload, std::string_view key) {
    auto page = trimmed_text_at(payload, key);
    return page == "audio" ? "microphone" : page;
}

void log_page_error(const IpcRequest& request) {
    auto part = [&](std::string_view key, std::string_view line_break) {
        auto text = first_characters(request.text(key), 1500);
        replace_all(text, "\r", "");
        replace_all(text, "\n", line_break);
        return text;
    };
    log_warning("[ui] " + part("window", " ") + " (" + request.window + ") " + part("kind", " ") + ": " +
                part("message", " ") + " " + part("stack", " | "));
}

}  // namespace

void add_window_requests(Router& router, Windows& windows) {
    router.set_window_connection(
        [&windows](const std::string& window) { return bound_connection(windows, window); });
    router.set_page_scope([&windows](const std::string& window) { return windows.scopes(window).page; });

    add_links(router, windows);
    add_channel_tree_window(router, windows);
    add_video_popouts(router, windows);
    add_dialog_request(windows);
    windows.add({.label = "settings",
                 .size = {1100, 720},
                 .minimum = {900, 520},
                 .title = "settings.windowTitle",
                 .parameters = {{"page", settings_page}},
                 .background = "#23272e"});

    // Registers a request handler: the result of `work` is the answer.
    auto answer = [&](std::string channel, auto work) {
        router.add(std::move(channel),
                   [&windows, work](IpcRequest& request) -> Task<Json> { co_return work(windows, request); });
    };
    // Registers a request handler that runs a task. If the task succeeds, the answer is `reply`. If it fails,
    // the answer is the task's error.
    auto perform = [&](std::string channel, auto task, Json reply = ok) {
        router.add(std::move(channel), [&windows, task, reply](IpcRequest& request) -> Task<Json> {
            CO_TRY(co_await task(windows, request));
            co_return reply;
        });
    };
    perform("app:focus-main-window", [](Windows& all, auto&) { return focus_main_window(all); }, nullptr);
    answer("app:call-to-main-window",
           [](Windows& all, auto&) { return show_main_unasked(all, true), Json(); });
    answer("app:hide-main-window", [](Windows& all, auto&) { return hide_main_window(all), Json(); });
    perform("app:set-main-window-layout-mode", [](Windows& all, auto&) { return fit_main_window(all); });
    answer("app:set-color-scheme",
           [](Windows& all, IpcRequest& request) { return set_color_scheme(all, request.payload), Json(); });
    answer("app:set-plain-question", [](Windows& all, IpcRequest& request) {
        all.protected_questions.drop(request.page);
        const bool is_open = request.flag("isOpen");
        if (is_open || request.flag("takesPassword"))
            all.protected_questions.set(request.page, is_open ? request.window : "");
        all.questions_changed.tell();
        return Json();
    });
    router.add("app:resize-current-window", [&windows](IpcRequest& request) {
        return resize_window(windows, request.window, request.payload);
    });
    answer("app:log-renderer-error",
           [](auto&, IpcRequest& request) { return log_page_error(request), Json(); });
    answer("app:get-system-locale", [](auto&, auto&) { return Json(system_locale()); });
    answer("app:sync-application-language", [](Windows& all, IpcRequest& request) {
        auto language = request.text("language");
        auto before = current_locale();
        set_locale(language.empty() ? system_locale() : resolve_language(language));
        auto code = current_locale();
        emit_event(all.events, "app:on-application-language-changed", {{"language", code}});
        // Each new page sends its language, so usually the language has not changed. Only translate the
        // window titles if it has: otherwise a new window would lose the title that it has just got.
        if (code != before) retitle_windows(all);
        return Json{{"ok", true}, {"language", code}};
    });
    answer("app:get-view-preferences",
           [](Windows& all, auto&) { return read_view_preferences(all.tabs.settings); });
    router.add("app:patch-view-preferences",
               [&windows](IpcRequest& request) { return patch_view_preferences(windows, request.payload); });
}

void add_windows(Program& program) {
    Router& router = program.router;
    Windows& windows = program.windows;
    DesktopCallbacks& callbacks = program.callbacks;
    callbacks.window_event = [&windows](const WindowEvent& event) { handle_window_event(windows, event); };
    callbacks.tray_event = [&windows](const TrayEvent& event) {
        for (const auto& hook : windows.tray_followers) hook(event);
    };
    windows.door->request = [&](IpcRequest request, auto answer) {
        run_with_callback(windows.runtime, router.dispatch(std::move(request)), std::move(answer));
    };
    windows.door->file = [&](FileRequest request, auto answer) {
        run_with_callback(windows.runtime, router.load(std::move(request)), std::move(answer));
    };
    add_window_requests(router, windows);
    windows.desktop.keep_page_ready(windows.pages());
}

}  // namespace kq
