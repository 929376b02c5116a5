#include "features/voice/talk_keys.h"

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

std::vector<std::uint64_t> channel_ids_at(const Json& object, std::string_view key) {
    std::vector<std::uint64_t> ids;
    for (auto id : integers_at(object, key)) ids.push_back(std::uint64_t(id));
    return ids;
}

std::vector<std::uint16_t> client_ids_at(const Json& object, std::string_view key) {
    std::vector<std::uint16_t> ids;
    for (auto id : integers_at(object, key))
        if (id <= 0xffff) ids.push_back(std::uint16_t(id));
    return ids;
}

// Nobody has the id 0.
WhisperTargets targets_at(const Json& object) {
    WhisperTargets targets{channel_ids_at(object, "channelIds"), client_ids_at(object, "clientIds")};
    std::erase(targets.channel_ids, 0);
    std::erase(targets.client_ids, 0);
    return targets;
}

}  // namespace

TalkKeys::TalkKeys(TabRegistry& tabs, VoiceEngine& engine, Keyboard& keyboard)
    : tabs(tabs), engine(engine), keyboard(keyboard) {}

void TalkKeys::configure_push_to_talk(bool enabled, std::string_view binding) {
    push_to_talk = enabled ? parse_hotkey(binding) : std::nullopt;
    if (!enabled) engine.set_ptt_held(false);
    watch();
}

void TalkKeys::configure_whisper_holds(const Json& list) {
    holds.clear();
    hold_keys.clear();
    for (const Json& entry : list) {
        std::string id = trimmed_text_at(entry, "id"), binding = trimmed_text_at(entry, "binding");
        if (id.empty() || binding.empty()) continue;

        WhisperHold hold{.targets = targets_at(entry), .label = text_at(entry, "label")};
        auto unique_ids = member(entry, "targetUids");
        if ((unique_ids && unique_ids->is_array()) || entry.contains("targetChannelIds")) {
            hold.unique_ids.emplace();
            for (const std::string& text : texts_at(entry, "targetUids"))
                if (!trim(text).empty()) hold.unique_ids->emplace_back(trim(text));
            hold.targets = {.channel_ids = channel_ids_at(entry, "targetChannelIds")};
            std::erase(hold.targets.channel_ids, 0);
        }
        hold.target_count =
            std::uint64_t(std::max<std::int64_t>(0, integer_at(entry, "targetCount").value_or(0)));
        if (hold.target_count == 0)
            hold.target_count = hold.targets.channel_ids.size() + hold.targets.client_ids.size() +
                                (hold.unique_ids ? hold.unique_ids->size() : 0);

        std::erase_if(hold_keys, [&](const Binding& earlier) { return earlier.id == id; });
        if (auto hotkey = parse_hotkey(binding)) hold_keys.push_back({id, std::move(*hotkey)});
        holds[id] = std::move(hold);
    }
    if (!whisper_source.empty() && !holds.contains(whisper_source)) stop_whisper();
    watch();
}

void TalkKeys::configure_actions(const Json& list) {
    action_keys.clear();
    for (const Json& entry : list) {
        std::string id = trimmed_text_at(entry, "id");
        auto hotkey = parse_hotkey(text_at(entry, "binding"));
        if (!id.empty() && hotkey) action_keys.push_back({std::move(id), std::move(*hotkey)});
    }
    watch();
}

void TalkKeys::hold_whisper() {
    if (chosen_target.is_null()) {
        log_warning("[whisper] hold ignored — no whisper target set");
        return;
    }
    WhisperTargets targets = targets_at(chosen_target);
    if (std::string user = text_at(chosen_target, "userId");
        targets.client_ids.empty() && user.starts_with("u-"))
        if (auto id = parse_integer<std::uint16_t>(std::string_view(user).substr(2)))
            targets.client_ids = {*id};
    if (targets == WhisperTargets{}) {
        report_no_targets(0);
        return;
    }
    whisper_source = text_at(chosen_target, "listId");
    engine.start_whisper(std::move(targets));
}

void TalkKeys::stop_whisper() {
    whisper_source.clear();
    engine.stop_whisper();
}

void TalkKeys::set_whisper_list(const Json& list) {
    engine.set_whisper_list({channel_ids_at(list, "channelIds"), client_ids_at(list, "clientIds")});
}

void TalkKeys::forget_whisper() {
    stop_whisper();
    engine.set_whisper_list({});
}

void TalkKeys::watch() {
    std::set<KeyCode> codes;
    auto add = [&](const Hotkey& hotkey) {
        for (auto& key : hotkey.keys) codes.insert(key.begin(), key.end());
    };
    if (push_to_talk) add(*push_to_talk);
    for (auto& binding : hold_keys) add(binding.hotkey);
    for (auto& binding : action_keys) add(binding.hotkey);
    keyboard.watch(std::move(codes), [this](PressedKeys keys) {
        tabs.runtime.post([this, keys = std::move(keys)] { take(keys); });
    });
}

void TalkKeys::take(const PressedKeys& keys) {
    // Pages report a push-to-talk key too, so only a change of our own counts.
    bool talks = push_to_talk && is_pressed(*push_to_talk, keys.keys);
    if (std::exchange(talk_pressed, talks) != talks) engine.set_ptt_held(talks);

    std::set<std::string> before = std::move(pressed_holds);
    pressed_holds.clear();
    for (auto& binding : hold_keys)
        if (is_pressed(binding.hotkey, keys.keys))
            pressed_holds.insert(binding.id);
        else if (before.contains(binding.id))
            release_hold(binding.id);
    for (auto& id : pressed_holds)
        if (!before.contains(id)) press_hold(id);

    before = std::move(pressed_actions);
    pressed_actions.clear();
    for (auto& binding : action_keys) {
        if (!is_pressed(binding.hotkey, keys.keys) || !pressed_actions.insert(binding.id).second) continue;
        // In our own windows the pages see the keyboard themselves.
        bool is_for_page = keys.own_window_in_front && !binding.hotkey.ends_with_mouse;
        if (!before.contains(binding.id) && !is_for_page)
            emit_event(tabs.events, "voice:on-hotkey-action", {{"action", binding.id}});
    }
}

void TalkKeys::press_hold(const std::string& id) {
    if (tabs.runtime.now() < retry_at || engine.is_whispering()) return;
    const WhisperHold& hold = holds.at(id);
    WhisperTargets targets = hold.unique_ids
                                 ? resolve_whisper_targets(tabs, *hold.unique_ids, hold.targets.channel_ids)
                                 : hold.targets;
    if (targets == WhisperTargets{}) {
        retry_at = tabs.runtime.now() + milliseconds(2500);
        report_no_targets(hold.target_count);
        return;
    }
    std::string user = targets.client_ids.empty() ? "" : "u-" + std::to_string(targets.client_ids.front());
    chosen_target = {{"listId", id},
                     {"label", hold.label},
                     {"nickname", hold.label},
                     {"userId", user},
                     {"clientIds", targets.client_ids},
                     {"channelIds", targets.channel_ids}};
    whisper_source = id;
    engine.start_whisper(std::move(targets));
}

void TalkKeys::release_hold(const std::string& id) {
    if (engine.is_whispering() && (whisper_source.empty() || whisper_source == id)) stop_whisper();
}

void TalkKeys::report_no_targets(std::uint64_t wanted) {
    emit_event(tabs.events, "voice:on-whisper-error",
               {{"code", wanted ? "targets_unresolved" : "list_empty"},
                {"message",
                 wanted ? "Whisper-Ziele sind auf diesem Server nicht erreichbar" : "Whisperliste ist leer"},
                {"targetCount", wanted}});
}

}  // namespace kq
