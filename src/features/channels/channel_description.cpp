/*
 * Runs the window for a channel's description and passes its texts on to other pages. Opening it
 * turns the payload into a state, which is stored in Description; the window's route is built from
 * it, and the window can ask for it later. Preview, clear and apply store nothing: they check the
 * payload and emit events, and apply also closes the window. When the opening ends, a callback
 * forgets the state and clears the preview.
 */
#include "features/channels/channel_description.h"

#include "base/text.h"
#include "features/windows/routes.h"

namespace kq {
namespace {

constexpr char description_window[] = "channel-description";

struct Description {
    // the result of `description_state` for the open window; null = the window is closed
    Json opened_with;
    // Goes up with each opening and is part of the route, so that two openings with the same data
    // still have different routes.
    std::uint64_t revision = 0;
};

// Returns the data that the window gets when it opens. `connection` is the id of the server tab to which the
// window belongs; "" = none.
Json description_state(const Json& payload, const std::string& connection) {
    // Any mode other than "form", also a missing one, counts as "server".
    Json state{{"mode", text_at(payload, "mode") == "form" ? "form" : "server"},
               {"initialDescription", text_at(payload, "initialDescription")},
               {"connectionId", connection.empty() ? Json() : Json(connection)}};
    // Blank texts are left out, so that contains("channelId") below means that there really is an
    // id. This loop must therefore run before the default for the preview is worked out.
    for (auto key : {"channelId", "name", "source"})
        if (auto text = trimmed_text_at(payload, key); !text.empty()) state[key] = text;
    // The request may set the flag itself. Otherwise the preview is on only in "server" mode with
    // a channel: "server" with "12" gives true, "form" with "12" gives false.
    state["showPreview"] =
        flag_at(payload, "showPreview", state["mode"] == "server" && state.contains("channelId"));
    return state;
}

// Carries only the short fields. The name and the initial description are not in the route; the
// window gets them with its request for the state.
std::string description_route(const Json& state, std::uint64_t revision) {
    return build_route("channel-description", {{"mode", text_at(state, "mode")},
                                               {"channelId", text_at(state, "channelId")},
                                               {"source", text_at(state, "source")},
                                               {"showPreview", flag_at(state, "showPreview") ? "1" : ""},
                                               {"connectionId", text_at(state, "connectionId")},
                                               {"rev", std::to_string(revision)}});
}

// Sent on request, after a text is applied and when the opening ends, so one preview may be
// cleared more than once and receivers must cope with that.
void end_preview(Windows& windows) {
    windows.events.emit({.channel = "app:on-channel-description-preview-cleared"});
}

Task<> open_description_window(Windows& windows, const IpcRequest& request) {
    auto connection = connection_for_window(windows, request);
    auto& description = windows.of<Description>();
    // Stored before the window opens, since its page may ask for the state as soon as it runs. A
    // new opening replaces the state of the one before.
    description.opened_with = description_state(request.payload, connection);
    auto opening = window_request(windows, description_window,
                                  description_route(description.opened_with, ++description.revision));
    opening.connection = connection;
    // Runs after this function has moved on, so it looks up Description again and captures only
    // `windows`, which must still exist by then.
    opening.at_end = [&windows] {
        windows.of<Description>().opened_with = nullptr;
        end_preview(windows);
    };
    co_return co_await open_window(windows, std::move(opening));
}

Result<> preview_description(Windows& windows, const Json& payload) {
    Json preview{{"channelId", text_at(payload, "channelId")},
                 {"description", text_at(payload, "description")}};
    // Only the channel is required; an empty description is a valid preview of a channel without
    // one.
    if (preview["channelId"] == "") return fail("Channel fehlt");
    if (auto connection = text_at(payload, "connectionId"); !connection.empty())
        preview["connectionId"] = connection;
    emit_event(windows.events, "app:on-channel-description-preview", std::move(preview));
    return {};
}

Result<> apply_description(Windows& windows, const Json& payload) {
    // Tells a missing description from an empty one: "" is passed on and clears the text, while a
    // missing one is an error.
    auto description = optional_text_at(payload, "description");
    if (!description) return fail("Beschreibung fehlt");
    Json applied{{"description", *description}};
    if (auto source = text_at(payload, "source"); !source.empty()) applied["source"] = source;
    if (auto channel = optional_text_at(payload, "channelId")) applied["channelId"] = *channel;
    emit_event(windows.events, "app:on-channel-description-applied", std::move(applied));
    // Comes after the applied text has been emitted, so that a page showing the preview has the
    // new text before the preview goes away.
    end_preview(windows);
    windows.desktop.close_window(description_window);
    return {};
}

}  // namespace

void add_description_window(Router& router, Windows& windows) {
    // The handlers outlive this function, so each keeps its own copy of `ok`; `windows` is held by
    // reference and must live as long as they do.
    const Json ok{{"ok", true}};
    windows.add({.label = description_window,
                 .size = {560, 520},
                 .minimum = {420, 360},
                 .title = "channelDescription.title",
                 .background = "#28282e",
                 .opened_by_feature = true});
    router.add("app:open-channel-description-window", [&windows, ok](IpcRequest& request) -> Task<Json> {
        CO_TRY(co_await open_description_window(windows, request));
        co_return ok;
    });
    router.add("app:get-channel-description-window-state",
               [&windows](IpcRequest&) -> Task<Json> { co_return windows.of<Description>().opened_with; });
    router.add("app:preview-channel-description", [&windows, ok](IpcRequest& request) -> Task<Json> {
        CO_TRY(preview_description(windows, request.payload));
        co_return ok;
    });
    router.add("app:clear-channel-description-preview", [&windows, ok](IpcRequest&) -> Task<Json> {
        end_preview(windows);
        co_return ok;
    });
    router.add("app:apply-channel-description", [&windows, ok](IpcRequest& request) -> Task<Json> {
        CO_TRY(apply_description(windows, request.payload));
        co_return ok;
    });
}

}  // namespace kq
