#include "features/voice/talk_keys.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/translations.h"
#include "platform/desktop_session.h"

namespace kq {

TalkKeys::TalkKeys(Runtime& runtime, VoiceEngine& engine, Keyboard& keyboard, Whispers& whispers)
    : runtime(runtime), engine(engine), keyboard(keyboard), whispers(whispers) {
    offer_shortcuts();
}

void TalkKeys::configure_push_to_talk(bool enabled, std::string_view binding) {
    push_to_talk.reset();
    if (auto hotkey = enabled ? parse_hotkey(binding) : std::nullopt)
        push_to_talk = {std::string(talk_key_id), std::move(*hotkey), std::string(binding),
                        lookup_translation("shortcut.talk")};
    if (!enabled) engine.set_ptt_held(false);
    watch();
}

void TalkKeys::configure_whispers(const Json& list) {
    std::map<std::string, WhisperKey> reached;
    const bool whispers_now =
        std::ranges::any_of(whisper_keys, [&](auto& binding) { return whispers.is_held_by(binding.id); });
    whisper_keys.clear();
    for (const Json& entry : list) {
        std::string id = trimmed_text_at(entry, "id"), binding = trimmed_text_at(entry, "binding");
        if (id.empty() || binding.empty()) continue;
        WhisperKey key = read_whisper_key(entry);
        std::erase_if(whisper_keys, [&](const Binding& earlier) { return earlier.id == id; });
        if (auto hotkey = parse_hotkey(binding))
            whisper_keys.push_back({id, std::move(*hotkey), binding,
                                    lookup_translation("shortcut.whisper", {{"name", key.label}})});
        reached[id] = std::move(key);
    }
    // The user holds a whisper key that has just been removed, so the whisper ends. If they are still
    // speaking, everybody would hear words that are meant for a few people. So the microphone is muted.
    if (whispers_now && std::ranges::none_of(whisper_keys, [&](auto& binding) {
            return is_down(binding) || is_down_on_desktop(binding);
        }))
        close_microphone();
    whispers.set_keys(std::move(reached));
    watch();
}

void TalkKeys::configure_actions(const Scope& owner, const Json& list,
                                 std::function<void(const std::string& id)> pressed_key) {
    std::vector<Binding> keys;
    for (const Json& entry : list) {
        std::string id = trimmed_text_at(entry, "id");
        auto binding = text_at(entry, "binding");
        auto hotkey = parse_hotkey(binding);
        if (id.empty() || !hotkey) continue;
        auto description = text_at(entry, "description");
        if (description.empty()) description = lookup_translation("hotkeys." + id);
        keys.push_back({id, std::move(*hotkey), binding, std::move(description)});
    }
    // The user may already be holding the keys of a new hotkey for another purpose. So the hotkey counts as
    // pressed already, and works only after the user has released the keys and pressed them again.
    // `ignore_held_actions` does the same for keys that were not watched before.
    for (auto& key : keys)
        if (is_pressed(key.hotkey, pressed.keys)) pressed_actions.insert(key.id);
    actions.set(owner, {std::move(keys), std::move(pressed_key)});
    watch();
}

void TalkKeys::set_held_in_page(const std::string& window, Scope page, std::set<std::string> ids) {
    if (auto before = held_in_pages.extract(window)) before.mapped().page_ends.withdraw();
    if (!ids.empty() && !page.has_ended()) {
        held_in_pages[window] = {std::move(ids), page.at_end([this, window] { lose_keys_of_page(window); }),
                                 runtime.now() + held_for};
        runtime.spawn([this, window]() -> Task<> {
            co_await runtime.sleep_for(held_for);
            auto held = held_in_pages.find(window);
            if (held == held_in_pages.end() || held->second.until > runtime.now()) co_return Result<>();
            log_warning("[keys] a page that holds a key has fallen silent");
            lose_keys_of_page(window);
            co_return Result<>();
        });
    }
    follow_keys();
}

void TalkKeys::lose_keys_of_page(const std::string& window) {
    if (held_in_pages.extract(window)) mute_if_whisper_key_is_lost();
    follow_keys();
}

// Mutes the microphone if the program can no longer see whether the user still holds a whisper key. The
// whisper ends then, and without muting everybody would hear words that are meant for a few people.
void TalkKeys::mute_if_whisper_key_is_lost() {
    if (std::ranges::any_of(whisper_keys, [&](const Binding& binding) {
            return whispers.is_held_by(binding.id) && !is_down(binding) && !is_down_on_desktop(binding);
        }))
        close_microphone();
}

const TalkKeys::Focus* TalkKeys::focus_in_front() const {
    auto there =
        std::ranges::find_if(focuses.all(), [&](auto& focus) { return focus.value.window == page_in_front; });
    return there == focuses.all().end() ? nullptr : &there->value;
}

bool TalkKeys::is_own_page_in_front() const {
    auto focus = focus_in_front();
    return !page_in_front.empty() && !(focus && focus->is_in_frame);
}

void TalkKeys::set_choosing(const Scope& page, bool chooses) {
    // While the user chooses a key, the program cannot see whether a whisper key is still held, so the
    // whisper ends. The microphone is muted, because otherwise everybody would hear words that are meant for
    // a few people.
    if (chooses && std::ranges::any_of(whisper_keys, [&](const Binding& binding) {
            return whispers.is_held_by(binding.id) && is_pressed(binding.hotkey, pressed.keys);
        }))
        close_microphone();
    chooses ? choosing.set(page, true) : choosing.drop(page);
    watch();
}

void TalkKeys::watch() {
    std::set<KeyCode> codes;
    auto add = [&](const Hotkey& hotkey) {
        for (auto& key : hotkey.keys) codes.insert(key.begin(), key.end());
    };
    if (push_to_talk) add(push_to_talk->hotkey);
    for (auto& binding : whisper_keys) add(binding.hotkey);
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys) add(binding.hotkey);
    if (!choosing.all().empty()) codes.clear();
    for (auto code : codes)
        if (!watched.contains(code)) fresh.insert(code);
    watched = codes;
    keyboard.watch(std::move(codes), [this, number = ++watches](PressedKeys keys) {
        runtime.post([this, number, keys = std::move(keys)]() mutable {
            pressed = std::move(keys);
            if (number == watches) ignore_held_actions(std::exchange(fresh, {}));
            follow_keys();
        });
    });
    if (wants_desktop) offer_shortcuts();
}

void TalkKeys::ignore_held_actions(const std::set<KeyCode>& keys) {
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys)
            if (is_pressed(binding.hotkey, pressed.keys) &&
                std::ranges::any_of(binding.hotkey.keys, [&](auto& key) {
                    return std::ranges::any_of(key, [&](KeyCode code) { return keys.contains(code); });
                }))
                pressed_actions.insert(binding.id);
}

void TalkKeys::use_desktop_shortcuts(bool wanted) {
    const bool is_start = !std::exchange(has_started, true), changes = wants_desktop != wanted;
    wants_desktop = wanted;
    if (is_start && wanted && is_gnome())
        runtime.spawn(offer_first_shortcuts());
    else if (changes)
        offer_shortcuts();
}

Task<> TalkKeys::offer_first_shortcuts() {
    waits_for_plugins = true;
    std::vector<Shortcut> before;
    do {
        before = wanted_shortcuts();
        co_await runtime.sleep_for(seconds(5));
    } while (before != wanted_shortcuts());
    waits_for_plugins = false;
    offer_shortcuts();
    co_return Result<>();
}

std::vector<Shortcut> TalkKeys::wanted_shortcuts() const {
    std::vector<Shortcut> shortcuts;
    auto add = [&](const Binding& binding) {
        shortcuts.push_back({binding.id, binding.description, shortcut_wish(binding.text)});
    };
    if (wants_desktop && choosing.all().empty()) {
        if (push_to_talk) add(*push_to_talk);
        std::ranges::for_each(whisper_keys, add);
        for (auto& [owner, wish, _] : actions.all()) std::ranges::for_each(wish.keys, add);
    }
    return shortcuts;
}

void TalkKeys::offer_shortcuts() {
    // At the end of the program the plugins end first. Their keys must stay in the list, see
    // `offer_first_shortcuts`.
    if (waits_for_plugins || runtime.scope.has_ended()) return;
    keyboard.watch_shortcuts(wanted_shortcuts(), [this](std::optional<DesktopShortcuts> now) {
        runtime.post([this, now = std::move(now)]() mutable {
            auto before = std::exchange(desktop, std::move(now));
            // After each change of shortcuts, even by another program, the desktop no longer reports which
            // keys are held. If the user was holding a whisper key, the whisper ends. So mute the microphone:
            // otherwise the whole channel would hear the rest.
            if (before && (!desktop || (desktop->keys.empty() && !before->keys.empty())))
                mute_if_whisper_key_is_lost();
            if (before && desktop && !choosing.all().empty()) desktop->keys = std::move(before->keys);
            follow_keys();
            changed();
        });
    });
}

bool TalkKeys::is_down(const Binding& binding) const {
    return is_pressed(binding.hotkey, pressed.keys) ||
           std::ranges::any_of(held_in_pages,
                               [&](const auto& page) { return page.second.ids.contains(binding.id); });
}

bool TalkKeys::is_down_on_desktop(const Binding& binding) const {
    return desktop && desktop->pressed.contains(binding.id);
}

// If several hotkeys are pressed at once, only the longest counts: a user who presses Ctrl+F8 does not mean
// F8.
bool TalkKeys::is_part_of_any(const Binding& binding, const std::vector<Binding>& chords) const {
    return std::ranges::any_of(chords, [&](const Binding& chord) {
        return is_part_of(binding.hotkey, chord.hotkey) && is_down(chord);
    });
}

// Whether the user holds this key to talk or to whisper. A key can be a part of a longer whisper key, like F8
// of Ctrl+F8. When users release Ctrl+F8, they may release Ctrl first, so that for a moment only F8 is
// pressed. They do not mean F8 then, so F8 counts only after it was released and pressed again.
// There are two exceptions. If the user was already whispering with F8 before they pressed Ctrl, that whisper
// continues. And shortcuts of the desktop always count, because the desktop itself can tell F8 from Ctrl+F8.
bool TalkKeys::counts_as_pressed(const Binding& binding) {
    if (!is_down(binding))
        used_up.erase(binding.id);
    else if (!whispers.is_held_by(binding.id) && is_part_of_any(binding, whisper_keys))
        used_up.insert(binding.id);
    return is_down_on_desktop(binding) || (is_down(binding) && !used_up.contains(binding.id));
}

void TalkKeys::follow_keys() {
    // While the X server hangs, the program cannot see whether a key is released. So push-to-talk ends, to be
    // safe. A whisper continues: if it ended, everybody would hear what is meant for a few people.
    bool talks = push_to_talk && counts_as_pressed(*push_to_talk) && !pressed.screen_hangs;
    std::vector<std::string> held;
    for (auto& binding : whisper_keys)
        if (counts_as_pressed(binding)) held.push_back(binding.id);
    // Call `set_ptt_held` only if the push-to-talk key was pressed or released. Pages call this function,
    // too, and what they have set must stay.
    // The same key may be used to talk and to whisper. Then the whisper must begin before the microphone
    // opens, and end after the microphone has closed. Otherwise the whole channel would hear the user for a
    // moment.
    bool talk_changes = std::exchange(talk_pressed, talks) != talks;
    if (talk_changes && !talks) engine.set_ptt_held(false);
    whispers.hold(std::move(held));
    if (talk_changes && talks) engine.set_ptt_held(true);

    auto before = std::move(pressed_actions);
    pressed_actions.clear();
    // Collect the actions first and call them after the loop, because an action may change which keys are
    // watched.
    std::vector<std::function<void()>> done;
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys) {
            bool is_held_on_desktop = is_down_on_desktop(binding);
            if (!is_held_on_desktop && !is_down(binding)) continue;
            if (!pressed_actions.insert(binding.id).second) continue;
            // In our own windows, the page receives the user's keys and carries out their actions itself. It
            // does not receive keys that the desktop takes as shortcuts.
            bool is_for_page = owner.token() == whispers.user.token() && pressed.own_window_in_front &&
                               is_own_page_in_front() && !binding.hotkey.ends_with_mouse &&
                               !is_held_on_desktop;
            bool is_part = is_part_of_any(binding, whisper_keys) || is_part_of_any(binding, wish.keys);
            if (before.contains(binding.id) || (is_part && !is_held_on_desktop)) continue;
            auto focus = focus_in_front();
            if (!is_for_page)
                done.push_back([act = wish.pressed, id = binding.id] { act(id); });
            else if (!focus || !focus->written.contains(binding.id))
                done.push_back([this, id = binding.id] { leave_to_page(id); });
        }
    for (auto& act : done) act();
}

}  // namespace kq
