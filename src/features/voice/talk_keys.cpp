#include "features/voice/talk_keys.h"

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/translations.h"
#include "session/node_ids.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

constexpr const char* too_many_targets = "failure.whisperTooMany";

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
template <class Id>
std::vector<Id> without_zero(std::vector<Id> ids) {
    std::erase(ids, 0);
    return ids;
}

}  // namespace

TalkKeys::TalkKeys(TabRegistry& tabs, VoiceEngine& engine, Keyboard& keyboard)
    : tabs(tabs), engine(engine), keyboard(keyboard) {
    offer_shortcuts();
}

void TalkKeys::configure_push_to_talk(bool enabled, std::string_view binding) {
    push_to_talk = enabled ? parse_hotkey(binding) : std::nullopt;
    push_to_talk_text = binding;
    if (!enabled) engine.set_ptt_held(false);
    watch();
}

void TalkKeys::configure_whisper_holds(const Json& list) {
    holds.clear();
    hold_keys.clear();
    for (const Json& entry : list) {
        std::string id = trimmed_text_at(entry, "id"), binding = trimmed_text_at(entry, "binding");
        if (id.empty() || binding.empty()) continue;

        WhisperHold hold{.label = text_at(entry, "label"),
                         .server = text_at(entry, "server"),
                         .to_chosen = flag_at(entry, "toChosen")};
        auto unique_ids = member(entry, "targetUids");
        if ((unique_ids && unique_ids->is_array()) || entry.contains("targetChannelIds")) {
            for (const std::string& text : texts_at(entry, "targetUids"))
                if (!trim(text).empty()) hold.unique_ids.emplace_back(trim(text));
            hold.channel_ids = without_zero(channel_ids_at(entry, "targetChannelIds"));
        } else {
            hold.channel_ids = without_zero(channel_ids_at(entry, "channelIds"));
            hold.client_ids = without_zero(client_ids_at(entry, "clientIds"));
        }
        hold.target_count =
            std::uint64_t(std::max<std::int64_t>(0, integer_at(entry, "targetCount").value_or(0)));
        if (hold.target_count == 0)
            hold.target_count = hold.channel_ids.size() + hold.client_ids.size() + hold.unique_ids.size();

        std::erase_if(hold_keys, [&](const Binding& earlier) { return earlier.id == id; });
        if (auto hotkey = parse_hotkey(binding))
            hold_keys.push_back({id, std::move(*hotkey), binding,
                                 lookup_translation("shortcut.whisper", {{"name", hold.label}})});
        holds[id] = std::move(hold);
    }
    if (!whisper_source.empty() && !holds.contains(whisper_source)) stop_whisper();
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
    actions.set(owner, {std::move(keys), std::move(pressed_key)});
    watch();
}

void TalkKeys::set_held_in_page(const std::string& window, Scope page, std::set<std::string> ids) {
    if (auto before = held_in_pages.extract(window)) before.mapped().page_ends.withdraw();
    if (!ids.empty() && !page.has_ended()) {
        held_in_pages[window] = {std::move(ids),
                                 page.at_end([this, window] { set_held_in_page(window, {}, {}); }),
                                 tabs.runtime.now() + held_for};
        tabs.runtime.spawn([this, window]() -> Task<> {
            co_await tabs.runtime.sleep_for(held_for);
            auto held = held_in_pages.find(window);
            if (held == held_in_pages.end() || held->second.until > tabs.runtime.now()) co_return Result<>();
            log_warning("[keys] a page that holds a key has fallen silent");
            set_held_in_page(window, {}, {});
            co_return Result<>();
        });
    }
    follow_keys();
}

std::shared_ptr<Tab> TalkKeys::server_of_wish(const Json& wish) const {
    auto id = text_at(wish, "connectionId");
    return id.empty() ? speaking_tab(tabs) : tabs.find(id);
}

std::shared_ptr<const Audience> TalkKeys::audience(const Tab* tab, std::vector<std::string> unique_ids,
                                                   std::vector<std::uint64_t> channel_ids,
                                                   const std::vector<std::uint16_t>& client_ids) {
    if (!tab) return std::make_shared<Audience>();
    for (auto id : client_ids)
        if (auto client = tab->session.clients.find(id))
            if (auto unique_id = prop_text(*client, "client_unique_identifier"); !unique_id.empty())
                unique_ids.push_back(std::move(unique_id));
    return std::make_shared<Audience>(server_of(*tab), std::move(unique_ids), std::move(channel_ids));
}

void TalkKeys::choose_whisper_target(const Scope& owner, Json target) {
    if (target.is_null()) {
        targets.drop(owner);
        return changed();
    }
    auto people = without_zero(client_ids_at(target, "clientIds"));
    if (auto id = client_of_node(text_at(target, "userId")); people.empty() && id)
        if (*id == std::uint16_t(*id)) people = {std::uint16_t(*id)};
    auto reached = audience(server_of_wish(target).get(), {},
                            without_zero(channel_ids_at(target, "channelIds")), people);
    targets.set(owner, {std::move(target), std::move(reached)});
    changed();
}

Json TalkKeys::whisper_target() const {
    auto target = engine.is_whispering() ? &held_target : targets.last();
    return target ? target->shown : Json();
}

void TalkKeys::hold_whisper() {
    auto target = targets.last();
    if (!target) {
        log_warning("[whisper] hold ignored — no whisper target set");
        return;
    }
    whisper_source = text_at(target->shown, "listId");
    whisper_to(*target, 0);
}

void TalkKeys::whisper_to(const Target& target, std::uint64_t wanted) {
    held_target = target;
    const Audience& people = *held_target.people;
    auto tab = speaking_tab(tabs);
    bool is_anybody_there = tab && find_audience(*tab, people) != WhisperTargets{};
    bool too_many =
        people.unique_ids.size() > most_whisper_people || people.channel_ids.size() > most_whisper_channels;
    engine.start_whisper(held_target.people);
    if ((is_anybody_there && !too_many) || tabs.runtime.now() < complain_at) return;
    complain_at = tabs.runtime.now() + milliseconds(2500);
    auto [code, key] = too_many ? std::pair("too_many_targets", too_many_targets)
                       : wanted ? std::pair("targets_unresolved", "failure.whisperUnreachable")
                                : std::pair("list_empty", "failure.whisperEmpty");
    auto error = make_error(key);
    emit_event(
        tabs.events, "voice:on-whisper-error",
        {{"code", code}, {"message", error.text}, {"words", words_json(error)}, {"targetCount", wanted}});
}

void TalkKeys::stop_whisper() {
    whisper_source.clear();
    engine.stop_whisper();
}

Result<> TalkKeys::set_whisper_list(const Json& list) {
    auto people = client_ids_at(list, "clientIds");
    auto channels = channel_ids_at(list, "channelIds");
    if (people.size() > most_whisper_people || channels.size() > most_whisper_channels)
        return fail(too_many_targets);
    auto tab = server_of_wish(list);
    if (!tab) return fail("failure.noServer");
    if (people.empty() && channels.empty())
        lists.erase(server_of(*tab));
    else
        lists[server_of(*tab)] = audience(tab.get(), {}, channels, people);
    follow_microphone();
    changed();
    return {};
}

std::optional<WhisperTargets> TalkKeys::whisper_list(const Tab& tab) const {
    auto list = lists.find(server_of(tab));
    if (list == lists.end()) return {};
    return find_audience(tab, *list->second);
}

void TalkKeys::follow_microphone() {
    auto tab = speaking_tab(tabs);
    auto list = tab ? lists.find(server_of(*tab)) : lists.end();
    engine.set_whisper_list(list == lists.end() ? nullptr : list->second);
}

void TalkKeys::watch() {
    std::set<KeyCode> codes;
    auto add = [&](const Hotkey& hotkey) {
        for (auto& key : hotkey.keys) codes.insert(key.begin(), key.end());
    };
    if (push_to_talk) add(*push_to_talk);
    for (auto& binding : hold_keys) add(binding.hotkey);
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys) add(binding.hotkey);
    for (auto code : codes)
        if (!watched.contains(code)) fresh.insert(code);
    watched = codes;
    keyboard.watch(std::move(codes), [this, number = ++watches](PressedKeys keys) {
        tabs.runtime.post([this, number, keys = std::move(keys)]() mutable {
            pressed = std::move(keys);
            if (number == watches) pass_over(std::exchange(fresh, {}));
            follow_keys();
        });
    });
    if (wants_desktop) offer_shortcuts();
}

void TalkKeys::pass_over(const std::set<KeyCode>& keys) {
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys)
            if (is_pressed(binding.hotkey, pressed.keys) &&
                std::ranges::any_of(binding.hotkey.keys, [&](auto& key) {
                    return std::ranges::any_of(key, [&](KeyCode code) { return keys.contains(code); });
                }))
                pressed_actions.insert(binding.id);
}

void TalkKeys::use_desktop_shortcuts(bool wanted) {
    if (std::exchange(wants_desktop, wanted) != wanted) offer_shortcuts();
}

void TalkKeys::offer_shortcuts() {
    std::vector<Shortcut> shortcuts;
    auto add = [&](const Binding& binding) {
        shortcuts.push_back({binding.id, binding.description, shortcut_wish(binding.text)});
    };
    if (wants_desktop) {
        if (push_to_talk)
            add({std::string(talk_key_id), {}, push_to_talk_text, lookup_translation("shortcut.talk")});
        std::ranges::for_each(hold_keys, add);
        for (auto& [owner, wish, _] : actions.all()) std::ranges::for_each(wish.keys, add);
    }
    keyboard.watch_shortcuts(std::move(shortcuts), [this](std::optional<DesktopShortcuts> now) {
        tabs.runtime.post([this, now = std::move(now)]() mutable {
            desktop = std::move(now);
            follow_keys();
            changed();
        });
    });
}

bool TalkKeys::is_held(std::string_view id) const {
    std::string name(id);
    return (desktop && desktop->pressed.contains(name)) ||
           std::ranges::any_of(held_in_pages,
                               [&](const auto& page) { return page.second.ids.contains(name); });
}

void TalkKeys::follow_keys() {
    // Pages report a push-to-talk key too, so only a change of our own counts.
    bool talks = push_to_talk && (is_pressed(*push_to_talk, pressed.keys) || is_held(talk_key_id));
    if (std::exchange(talk_pressed, talks) != talks) engine.set_ptt_held(talks);

    std::set<std::string> before = std::move(pressed_holds);
    pressed_holds.clear();
    for (auto& binding : hold_keys)
        if (is_pressed(binding.hotkey, pressed.keys) || is_held(binding.id))
            pressed_holds.insert(binding.id);
        else if (before.contains(binding.id))
            release_hold(binding.id);
    for (auto& id : pressed_holds)
        if (!before.contains(id)) press_hold(id);

    before = std::move(pressed_actions);
    pressed_actions.clear();
    std::vector<std::function<void()>> done;  // at last: they may change what is watched
    for (auto& [owner, wish, _] : actions.all())
        for (auto& binding : wish.keys) {
            bool is_held_on_desktop = is_held(binding.id);
            if (!is_held_on_desktop && !is_pressed(binding.hotkey, pressed.keys)) continue;
            if (!pressed_actions.insert(binding.id).second) continue;
            // In our own windows the pages see the user's keys themselves, but for those that the desktop
            // takes.
            bool is_for_page = owner.token() == user.token() && pressed.own_window_in_front &&
                               is_own_page_in_front && !binding.hotkey.ends_with_mouse && !is_held_on_desktop;
            if (!before.contains(binding.id) && !is_for_page)
                done.push_back([act = wish.pressed, id = binding.id] { act(id); });
        }
    for (auto& act : done) act();
}

void TalkKeys::press_hold(const std::string& id) {
    if (engine.is_whispering()) return;
    const WhisperHold& hold = holds.at(id);
    auto tab = speaking_tab(tabs);
    // People are the same everywhere. A channel's number means another one on each server.
    bool has_its_channels = hold.server.empty() || (tab && hold.server == server_of(*tab));
    auto unique_ids = hold.unique_ids;
    const Audience* chosen = nullptr;
    for (auto& [owner, target, _] : targets.all())
        if (owner.token() != user.token()) chosen = target.people.get();
    if (hold.to_chosen && chosen)
        unique_ids.insert(unique_ids.end(), chosen->unique_ids.begin(), chosen->unique_ids.end());
    auto people =
        audience(tab.get(), std::move(unique_ids),
                 has_its_channels ? hold.channel_ids : std::vector<std::uint64_t>(), hold.client_ids);
    WhisperTargets found = tab ? find_audience(*tab, *people) : WhisperTargets{};
    std::string first = found.client_ids.empty() ? "" : client_node_id(found.client_ids.front());
    Json shown{{"listId", id},    {"label", hold.label},           {"nickname", hold.label},
               {"userId", first}, {"clientIds", found.client_ids}, {"channelIds", found.channel_ids}};
    const Target target{std::move(shown), std::move(people)};
    targets.set(user, target);
    whisper_source = id;
    whisper_to(target, hold.target_count);
}

void TalkKeys::release_hold(const std::string& id) {
    if (engine.is_whispering() && (whisper_source.empty() || whisper_source == id)) stop_whisper();
}

}  // namespace kq
