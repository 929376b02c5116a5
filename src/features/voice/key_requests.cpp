/*
 * Connects the pages' requests about talk keys, whispers and sound keys with the objects in
 * `Voice`. Handlers that only need the payload go through the local helper `add`; those that need
 * the window or page, or that can fail, use the router directly. Hotkey actions take the other
 * direction: `pass_on` mutes at once where that is due, then tells the pages by an event. The
 * handlers keep references into `voice`, so it must outlive their use.
 */
#include "base/json.h"
#include "base/moment.h"
#include "features/voice/voice.h"

namespace kq {
namespace {

// Muting comes before the event, so it does not wait for a page. `isDone` tells whether it
// happened: "microphone-toggle" gives true if the microphone was open, and false if it was muted,
// because opening is not done here.
void pass_on(Voice& voice, const std::string& action) {
    const bool is_done = voice.sound_keys.close_at_once(action);
    emit_event(voice.tabs.events, "voice:on-hotkey-action",
               {{"action", action}, {"isDone", is_done}, {"time", unix_milliseconds()}});
    // Check whether the main window's page still reacts. Otherwise nobody would notice that the page hangs
    // while its window is hidden in the tray.
    voice.sound_keys.ask_page("main", [] {});
}

}  // namespace

void add_talk_key_requests(Router& router, Voice& voice) {
    TalkKeys& keys = voice.keys;
    Whispers& whispers = voice.whispers;
    // `page_in_front` is read at the time of the call, so the key goes to the window that is in
    // front then.
    keys.leave_to_page = [&](const std::string& action) {
        voice.sound_keys.leave_to_page(action, keys.page_in_front);
    };
    auto add = [&](std::string channel, std::function<Json(const Json& payload)> answer) {
        router.add(std::move(channel),
                   [answer](IpcRequest& request) -> Task<Json> { co_return answer(request.payload); });
    };
    // A missing or wrongly typed list counts as empty, so the configuration calls below get an
    // array in any case.
    auto list_at = [](const Json& payload, std::string_view key) {
        auto list = member(payload, key);
        return list && list->is_array() ? *list : Json::array();
    };
    add("voice:configure-ptt", [&](const Json& payload) {
        keys.configure_push_to_talk(flag_at(payload, "enabled"), text_at(payload, "binding"));
        return Json{{"backgroundCapable", keys.works_in_background(TalkKeys::talk_key_id)}};
    });
    add("voice:use-desktop-shortcuts", [&](const Json& payload) {
        keys.use_desktop_shortcuts(flag_at(payload, "enabled"));
        return nullptr;
    });
    add("voice:open-desktop-shortcuts", [&](const Json&) {
        keys.open_desktop_settings();
        return nullptr;
    });
    // The payload itself is the flag. Null, for example, counts as released.
    add("voice:set-ptt-held", [&](const Json& payload) {
        voice.engine.set_ptt_held(payload == true);
        return nullptr;
    });
    // `list_at` is a local variable, so the handler needs its own copy. The other captures refer
    // to objects that outlive this function call.
    add("voice:configure-whisper-holds", [&, list_at](const Json& payload) {
        keys.configure_whispers(list_at(payload, "holds"));
        return Json{{"backgroundCapable", keys.sees_all_keys()}};
    });
    add("voice:configure-hotkey-actions", [&, list_at](const Json& payload) {
        keys.configure_actions(whispers.user, list_at(payload, "actions"),
                               [&](const std::string& id) { pass_on(voice, id); });
        return Json{{"globalCapable", keys.sees_all_keys()}};
    });
    // This only passes on the target; `whispers.start()` is called by "voice:set-whisper-held".
    add("voice:start-whisper", [&](const Json& payload) {
        whispers.choose_target(whispers.user, payload);
        return payload;
    });
    add("voice:stop-whisper", [&](const Json&) {
        whispers.stop();
        return nullptr;
    });
    add("voice:set-whisper-held", [&](const Json& payload) {
        payload == true ? whispers.start() : whispers.stop();
        return nullptr;
    });
    router.add("voice:set-whisper-list", [&](IpcRequest& request) -> Task<Json> {
        CO_TRY(whispers.set_list(request.payload));
        co_return nullptr;
    });
    // `click` forgets a stored key press, while `press` uses its time if that is earlier. A
    // missing time becomes 0, which is so old that the action can still mute but not open the
    // microphone.
    router.add("voice:press-sound-key", [&](IpcRequest& request) -> Task<Json> {
        auto act = request.flag("isClick") ? &SoundKeys::click : &SoundKeys::press;
        (voice.sound_keys.*act)(request.text("action"), request.window, request.integer("time").value_or(0));
        co_return nullptr;
    });
    router.add("voice:set-key-focus", [&](IpcRequest& request) -> Task<Json> {
        // Both iterators must come from the same list, so it is kept in a variable.
        auto written = texts_at(request.payload, "written");
        keys.set_focus(request.page,
                       {request.window, request.flag("isInFrame"), {written.begin(), written.end()}});
        co_return nullptr;
    });
    router.add("voice:choose-key", [&](IpcRequest& request) -> Task<Json> {
        keys.set_choosing(request.page, request.flag("isChoosing"));
        co_return nullptr;
    });
    router.add("voice:set-held-keys", [&](IpcRequest& request) -> Task<Json> {
        auto held = texts_at(request.payload, "held");
        // Lost keys are handled before the new set is passed on, and the set is passed on in both
        // cases.
        if (flag_at(request.payload, "isLost")) keys.lose_keys_of_page(request.window);
        keys.set_held_in_page(request.window, request.page, {held.begin(), held.end()});
        co_return nullptr;
    });
}

}  // namespace kq
