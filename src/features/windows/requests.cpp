#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/windows/channel_description.h"
#include "features/windows/channel_tree_window.h"
#include "features/windows/links.h"
#include "features/windows/main_window.h"
#include "features/windows/routes.h"
#include "features/windows/video_popouts.h"
#include "features/windows/view_preferences.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

const Json ok{{"ok", true}};

// The windows for one server: bound to the tab they are opened for.
using ServerRoute = std::string (*)(const Json& payload, const std::string& connection);
WindowRequest server_window(const Windows& windows, const IpcRequest& request, std::string_view label,
                            ServerRoute route) {
    auto connection = connection_for_window(windows, request);
    auto opening = window_request(label, route(request.payload, connection));
    opening.connection = connection;
    return opening;
}

WindowRequest channel_edit_window(const Windows& windows, const IpcRequest& request) {
    auto opening = server_window(windows, request, "channel-edit", channel_edit_route);
    auto name = trimmed_text_at(request.payload, "name");
    if (request.text("mode") == "create")
        opening.title_key = "channelEdit.createTitle";
    else
        opening.title = lookup_translation("channelEdit.editTitle", {{"name", name.empty() ? "…" : name}});
    opening.size_if_open = {820, 560};
    return opening;
}

WindowRequest channel_files_window(const Windows& windows, const IpcRequest& request) {
    auto opening = server_window(windows, request, "channel-files", channel_files_route);
    bool picks = !request.text("pickAudioForBotId").empty();
    opening.title = lookup_translation(picks ? "channelFiles.pickTitle" : "channelFiles.windowTitle",
                                       {{"channel", request.text("channelName")}});
    opening.retitle_if_open = true;
    return opening;
}

WindowRequest icon_viewer_window(const Windows& windows, const IpcRequest& request) {
    auto opening = window_request("icon-viewer", icon_viewer_route(request.payload));
    if (request.flag("select")) opening.title_key = "iconViewer.selectTitle";
    opening.connection = connection_of_request(windows, request);
    return opening;
}

Result<WindowRequest> dialog_window(const IpcRequest& request) {
    auto view = trimmed_text_at(request.payload, "view");
    const WindowKind* kind = find_dialog_kind(view);
    if (!kind) return fail("Unbekanntes Fenster");

    std::vector<RouteParameter> parameters;
    const Json* params = member(request.payload, "params");
    if (params && params->is_object())
        for (auto& [key, value] : params->items()) parameters.push_back({key, parameter_text(*params, key)});
    auto opening = window_request(kind->label, build_route("dialog/" + view, parameters));

    auto parameter = [&](std::string_view key) { return params ? parameter_text(*params, key) : ""; };
    if (view == "client-connection-info") {
        if (auto nickname = parameter("nickname"); !nickname.empty())
            opening.title = lookup_translation("connInfo.client.titleWithNick", {{"nickname", nickname}});
        opening.retitle_if_open = true;
    } else if (view == "admin-tool") {
        auto mode = parameter("mode");
        bool is_form = mode == "complaintForm" || mode == "offlineMessageForm";
        if (is_form) opening.size_if_open = {620, 520};
        if (is_form || mode == "inbox" || mode == "serverLog" || mode == "complaints" ||
            mode == "tempPasswords" || mode == "permissionOverview") {
            opening.title_key =
                mode == "offlineMessageForm" ? "adminTools.kq.offlineMessageForm" : "adminTools." + mode;
            opening.retitle_if_open = true;
        }
    }
    return opening;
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

    add_links(router, windows);
    add_channel_tree_window(router, windows);
    add_description_window(router, windows);
    add_video_popouts(router, windows);
    windows.follow([&windows](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::destroyed && event.window == "profile-create")
            bring_to_front(windows, "profiles");
    });

    // Answered at once.
    auto answer = [&](std::string channel, auto work) {
        router.add(std::move(channel),
                   [&windows, work](IpcRequest& request) -> Task<Json> { co_return work(windows, request); });
    };
    // Answered with {"ok": true} or null when the task is done, or with its error.
    auto perform = [&](std::string channel, auto task, Json reply = ok) {
        router.add(std::move(channel), [&windows, task, reply](IpcRequest& request) -> Task<Json> {
            CO_TRY(co_await task(windows, request));
            co_return reply;
        });
    };
    // Opens a window and answers {"ok": true}.
    auto open = [&](std::string channel, auto make_request) {
        router.add(std::move(channel), [&windows, make_request](IpcRequest& request) -> Task<Json> {
            Result<WindowRequest> opening = make_request(windows, request);
            if (!opening) co_return std::unexpected(opening.error());
            CO_TRY(co_await open_window(windows, std::move(*opening)));
            co_return ok;
        });
    };

    for (auto [channel, label] : {std::pair{"updater:check", "updater"},
                                  {"app:open-updater-window", "updater"},
                                  {"app:open-profiles-window", "profiles"},
                                  {"app:open-profile-create-window", "profile-create"},
                                  {"app:open-server-list-window", "server-list"}})
        open(channel, [label](auto&, auto&) { return window_request(label); });
    for (auto [channel, label, route] :
         {std::tuple{"app:open-server-edit-window", "server-edit", &server_edit_route},
          {"app:open-permission-editor-window", "permission-editor", permission_editor_route},
          {"app:open-permission-group-create-window", "permission-group-create",
           permission_group_create_route},
          {"app:open-permission-group-rename-window", "permission-group-rename",
           permission_group_rename_route},
          {"app:open-server-group-assignment-window", "server-group-assignment",
           server_group_assignment_route}})
        open(channel,
             [label, route](auto& all, auto& request) { return server_window(all, request, label, route); });
    open("app:open-channel-edit-window", channel_edit_window);
    open("app:open-channel-files-window", channel_files_window);
    open("app:open-icon-viewer-window", icon_viewer_window);
    open("app:open-dialog-window", [](auto&, auto& request) { return dialog_window(request); });
    open("app:open-settings-window",
         [](auto&, auto& request) { return window_request("settings", settings_route(request.payload)); });
    perform(
        "app:open-connect-window",
        [](Windows& all, auto&) {
            auto opening = window_request("connect");
            opening.owned_by_main = true;
            return open_window(all, std::move(opening));
        },
        nullptr);

    perform("app:focus-main-window", [](Windows& all, auto&) { return focus_main_window(all); }, nullptr);
    answer("app:hide-main-window", [](Windows& all, auto&) { return hide_main_window(all), Json(); });
    perform("app:set-main-window-layout-mode", [](Windows& all, auto&) { return fit_main_window(all); });
    perform(
        "app:set-color-scheme",
        [](Windows& all, IpcRequest& request) { return set_color_scheme(all, request.payload); }, nullptr);
    router.add("app:resize-current-window", [&windows](IpcRequest& request) {
        return resize_window(windows, request.window, request.payload);
    });
    answer("app:log-renderer-error",
           [](auto&, IpcRequest& request) { return log_page_error(request), Json(); });
    router.add("app:get-view-preferences",
               [&windows](IpcRequest&) { return read_view_preferences(windows); });
    router.add("app:patch-view-preferences",
               [&windows](IpcRequest& request) { return patch_view_preferences(windows, request.payload); });
}

}  // namespace kq
