/*
 * Turns whisper keys and chosen targets into an audience for the voice engine, and keeps one
 * whisper list per server. Client numbers are exchanged for unique ids before they reach the
 * engine, because a person can get another number; `find_audience` later tells which of these
 * people are present. A key press runs from `hold` through `begin` to `whisper_to`, a chosen
 * target from `choose_target` through `start` to the same place. `set_keys` must come before a
 * `hold` that names the keys. For the lists, `follow_tabs` first checks the channels and then
 * hands the result to the engine.
 */
#include "features/voice/whispers.h"

#include <algorithm>

#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "session/node_ids.h"
#include "session/properties.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

constexpr const char* lists_setting = "whisperLists";
constexpr const char* too_many_targets = "failure.whisperTooMany";

std::vector<std::uint64_t> channel_ids_at(const Json& object, std::string_view key) {
    std::vector<std::uint64_t> ids;
    for (auto id : integers_at(object, key)) ids.push_back(std::uint64_t(id));
    return ids;
}

std::vector<std::uint16_t> client_ids_at(const Json& object, std::string_view key) {
    std::vector<std::uint16_t> ids;
    // A number above 65535 is dropped, not cut to 16 bits: 65537 would become 1 and name another
    // client.
    for (auto id : integers_at(object, key))
        if (id <= 0xffff) ids.push_back(std::uint16_t(id));
    return ids;
}

// Removes the id 0, because no person and no channel has it.
template <class Id>
std::vector<Id> without_zero(std::vector<Id> ids) {
    std::erase(ids, 0);
    return ids;
}

// Looks up the unique id of each client number and adds it to `unique_ids`. Numbers that are not
// on the server now fall away. Without a tab the audience is empty, even if unique ids were
// passed.
std::shared_ptr<Audience> audience(const Tab* tab, std::vector<std::string> unique_ids,
                                   std::vector<std::uint64_t> channel_ids,
                                   const std::vector<std::uint16_t>& client_ids) {
    if (!tab) return std::make_shared<Audience>();
    for (auto id : client_ids)
        if (auto client = tab->session.clients.find(id))
            if (auto unique_id = prop_text(*client, "client_unique_identifier"); !unique_id.empty())
                unique_ids.push_back(std::move(unique_id));
    return std::make_shared<Audience>(audience_server_id(*tab), std::move(unique_ids),
                                      std::move(channel_ids));
}

// The channels of the whisper list that were found since the login.
struct FoundChannels {
    std::set<std::uint64_t> ids;
};

}  // namespace

WhisperKey read_whisper_key(const Json& entry) {
    WhisperKey key{.label = text_at(entry, "label"),
                   .server = text_at(entry, "server"),
                   .to_chosen = flag_at(entry, "toChosen")};
    auto unique_ids = member(entry, "targetUids");
    // The two forms are not mixed. An empty "targetUids" array already selects the first form, so
    // "channelIds" and "clientIds" are then ignored.
    if ((unique_ids && unique_ids->is_array()) || entry.contains("targetChannelIds")) {
        for (const std::string& text : texts_at(entry, "targetUids"))
            if (!trim(text).empty()) key.unique_ids.emplace_back(trim(text));
        key.channel_ids = without_zero(channel_ids_at(entry, "targetChannelIds"));
    } else {
        key.channel_ids = without_zero(channel_ids_at(entry, "channelIds"));
        key.client_ids = without_zero(client_ids_at(entry, "clientIds"));
    }
    // A negative count becomes 0, because the cast would turn it into a huge number. 0 means that
    // the page gave no count, so the targets are counted: two channels and one client give 3.
    key.target_count = std::uint64_t(std::max<std::int64_t>(0, integer_at(entry, "targetCount").value_or(0)));
    if (key.target_count == 0)
        key.target_count = key.channel_ids.size() + key.client_ids.size() + key.unique_ids.size();
    return key;
}

Whispers::Whispers(TabRegistry& tabs_, VoiceEngine& engine_) : tabs(tabs_), engine(engine_) {
    const Json* kept = member(tabs.settings.all(), lists_setting);
    if (!kept || !kept->is_object()) return;
    for (auto& [server, list] : kept->items()) {
        auto names = texts_at(list, "channelNames");
        // Gives each channel a name at the same index, as `find_channels` needs. A channel without
        // a stored name gets an empty one.
        names.resize(channel_ids_at(list, "channels").size());
        lists[server] = {texts_at(list, "people"), channel_ids_at(list, "channels"), std::move(names)};
    }
}

void Whispers::keep_lists() {
    Json kept = Json::object();
    for (auto& [server, list] : lists)
        kept[server] = {
            {"people", list.people}, {"channels", list.channels}, {"channelNames", list.channel_names}};
    tabs.settings.set(lists_setting, std::move(kept));
}

std::shared_ptr<Tab> Whispers::server_of_wish(const Json& wish) const {
    auto id = text_at(wish, "connectionId");
    return id.empty() ? speaking_tab(tabs) : tabs.find(id);
}

void Whispers::choose_target(const Scope& owner, Json target) {
    if (target.is_null()) {
        targets.drop(owner);
        return changed();
    }
    auto people = without_zero(client_ids_at(target, "clientIds"));
    // "userId" counts only if "clientIds" yields nobody. The comparison rejects numbers that do
    // not fit into 16 bits.
    if (auto id = client_of_node(text_at(target, "userId")); people.empty() && id)
        if (*id == std::uint16_t(*id)) people = {std::uint16_t(*id)};
    // Must run before `target` is moved into `targets`, because it still reads from it.
    auto reached = audience(server_of_wish(target).get(), {},
                            without_zero(channel_ids_at(target, "channelIds")), people);
    targets.set(owner, {std::move(target), std::move(reached)});
    changed();
}

Json Whispers::target() const {
    auto target = engine.is_whispering() ? &held_target : targets.last();
    return target ? target->shown : Json();
}

void Whispers::start() {
    auto target = targets.last();
    if (!target) {
        log_warning("[whisper] hold ignored — no whisper target set");
        return;
    }
    // If the target was stored by `begin`, "listId" is the id of its key, so releasing that key
    // ends this whisper too.
    source = text_at(target->shown, "listId");
    whisper_to(*target, 0);
}

// Leaves `held` as it is. A key that is still down therefore does not start a new whisper until it
// is released and pressed again.
void Whispers::stop() {
    source.clear();
    engine.stop_whisper();
}

// `wanted` only selects the error: above 0, targets were chosen but nobody is there; 0 means that
// none were chosen.
void Whispers::whisper_to(const Target& target, std::uint64_t wanted) {
    held_target = target;
    const Audience& people = *held_target.people;
    auto tab = speaking_tab(tabs);
    bool is_anybody_there = tab && find_audience(*tab, people) != WhisperTargets{};
    bool too_many =
        people.unique_ids.size() > most_whisper_people || people.channel_ids.size() > most_whisper_channels;
    // Starts even if nobody is there or there are too many targets. Returning earlier would let
    // the words go out as normal speech.
    engine.start_whisper(held_target.people);
    // After an error at 0 ms, a failing press at 1000 ms stays silent, and one at 2500 ms reports
    // again.
    if ((is_anybody_there && !too_many) || tabs.runtime.now() < complain_at) return;
    complain_at = tabs.runtime.now() + milliseconds(2500);
    auto [code, key] = too_many ? std::pair("too_many_targets", too_many_targets)
                       : wanted ? std::pair("targets_unresolved", "failure.whisperUnreachable")
                                : std::pair("list_empty", "failure.whisperEmpty");
    auto error = make_error(key);
    Json words = words_json(error);
    // The error names the server, because the user may be looking at another server than the one where their
    // microphone is open.
    if (tab && key == std::string_view("failure.whisperUnreachable"))
        words = words_json(make_error("failure.whisperNobodyOn", {{"server", tab->session.label}}));
    emit_event(tabs.events, "voice:on-whisper-error",
               {{"code", code}, {"message", error.text}, {"words", words}, {"targetCount", wanted}});
}

std::optional<WhisperTargets> Whispers::reached() const {
    if (!engine.is_whispering() || !held_target.people) return {};
    auto tab = speaking_tab(tabs);
    // Without a speaking tab the result is an empty set and not nullopt, because the user is still
    // whispering.
    return tab ? find_audience(*tab, *held_target.people) : WhisperTargets{};
}

void Whispers::set_keys(std::map<std::string, WhisperKey> now) {
    keys = std::move(now);
    // Removed keys must leave `held` before the next key begins, because `begin` looks the id up
    // with `at`, which throws if it is missing.
    std::erase_if(held, [&](const std::string& id) { return !keys.contains(id); });
    if (!source.empty() && !keys.contains(source)) begin_next_or_stop();
}

// During a whisper only releases matter. With a and b held and a whispering, `hold({b})` passes
// the whisper to b, while `hold({a})` changes nothing. If `source` is empty, no key is known to
// own the whisper, so the release of any held key ends it or passes it on.
void Whispers::hold(std::vector<std::string> ids) {
    const auto before = std::exchange(held, std::move(ids));
    auto was_held = [&](const std::string& id) { return std::ranges::count(before, id) > 0; };
    if (engine.is_whispering()) {
        if (std::ranges::any_of(before, [&](const std::string& id) {
                return !std::ranges::count(held, id) && (source.empty() || source == id);
            }))
            begin_next_or_stop();
    } else if (auto pressed = std::ranges::find_if_not(held, was_held); pressed != held.end()) {
        begin(*pressed);
    }
}

void Whispers::begin_next_or_stop() {
    held.empty() ? stop() : begin(held.front());
}

void Whispers::begin(const std::string& id) {
    const WhisperKey& key = keys.at(id);
    auto tab = speaking_tab(tabs);
    // The channels of a whisper key belong to one server, so the whisper reaches them only if the user speaks
    // on that server. People have the same unique id on every server, so the whisper can reach them on any
    // server.
    bool has_its_channels = key.server.empty() || (tab && key.server == audience_server_id(*tab));
    auto unique_ids = key.unique_ids;
    const Audience* chosen = nullptr;
    // The last choice in the list that is not the user's own remains. The user's entry is skipped
    // because `begin` stores its own targets there, and the people of the previous key would join
    // this one.
    for (auto& [owner, target, _] : targets.all())
        if (owner.token() != user.token()) chosen = target.people.get();
    if (key.to_chosen && chosen)
        unique_ids.insert(unique_ids.end(), chosen->unique_ids.begin(), chosen->unique_ids.end());
    auto people = audience(tab.get(), std::move(unique_ids),
                           has_its_channels ? key.channel_ids : std::vector<std::uint64_t>(), key.client_ids);
    WhisperTargets found = tab ? find_audience(*tab, *people) : WhisperTargets{};
    std::string first = found.client_ids.empty() ? "" : client_node_id(found.client_ids.front());
    Json shown{{"listId", id},
               {"label", key.label},
               {"nickname", key.label},
               {"userId", first},
               {"clientIds", found.client_ids},
               {"channelIds", found.channel_ids}};
    const Target target{std::move(shown), std::move(people)};
    // Stored under `user`, so that `target` still returns it after the key is released.
    targets.set(user, target);
    source = id;
    whisper_to(target, key.target_count);
}

Result<> Whispers::set_list(const Json& list) {
    auto people = client_ids_at(list, "clientIds");
    auto channels = channel_ids_at(list, "channelIds");
    // Checked before anything is changed, so a refused list leaves the old one in force.
    if (people.size() > most_whisper_people || channels.size() > most_whisper_channels)
        return fail(too_many_targets);
    auto tab = server_of_wish(list);
    if (!tab) return fail("failure.noServer");
    if (people.empty() && channels.empty()) {
        // The entry is removed, not stored empty: `listed` would return an audience without
        // anybody for it, and nobody would hear the user.
        lists.erase(audience_server_id(*tab));
    } else {
        List chosen{audience(tab.get(), {}, {}, people)->unique_ids, channels, {}};
        for (auto cid : channels) {
            auto channel = tab->session.channels.find(std::int64_t(cid));
            chosen.channel_names.push_back(channel ? prop_text(*channel, "channel_name") : "");
        }
        lists[audience_server_id(*tab)] = std::move(chosen);
    }
    keep_lists();
    // Marks the new channels as found, since their names were read just now, and gives the list to
    // the engine.
    follow_tabs();
    changed();
    return {};
}

// Finds the channels of the tab's whisper list, and stores their new names.
void Whispers::find_channels(Tab& tab) {
    auto kept = lists.find(audience_server_id(tab));
    // while the tab logs in, it still has the channels of its last login
    if (kept == lists.end() || !tab.session.is_connected()) return;
    List& list = kept->second;
    auto& found = tab.of_login<FoundChannels>().ids;
    const auto names_before = list.channel_names;
    for (std::size_t i = 0; i < list.channels.size(); ++i) {
        const auto cid = list.channels[i];
        auto channel = tab.session.channels.find(std::int64_t(cid));
        const auto name = channel ? prop_text(*channel, "channel_name") : "";
        // Say 7 is stored as "Lobby". After a login it counts only if it is still called "Lobby";
        // then a change to "Hall" is stored, and the next login expects "Hall". A channel that
        // disappears loses its mark and must match by name again.
        if (!channel)
            found.erase(cid);
        else if (found.contains(cid))
            list.channel_names[i] = name;
        else if (list.channel_names[i] == name)
            found.insert(cid);
    }
    // Writes the settings only after a rename, because this runs whenever channels change.
    if (list.channel_names != names_before) keep_lists();
}

// If none of the channels is found, the result is still not null. Null would lift the list, and
// everybody would hear the user.
std::shared_ptr<const Audience> Whispers::listed(Tab& tab) const {
    auto list = lists.find(audience_server_id(tab));
    if (list == lists.end()) return nullptr;
    auto people = std::make_shared<Audience>(list->first, list->second.people);
    const auto& found = tab.of_login<FoundChannels>().ids;
    std::ranges::copy_if(list->second.channels, std::back_inserter(people->channel_ids),
                         [&](auto cid) { return found.contains(cid); });
    return people;
}

std::optional<WhisperTargets> Whispers::list(Tab& tab) const {
    auto people = listed(tab);
    return people ? std::optional(find_audience(tab, *people)) : std::nullopt;
}

void Whispers::follow_tabs() {
    // Covers the other tabs too, so that renames there are not missed. It must come before
    // `listed`, which reads the marks set here.
    for (auto& tab : tabs.tabs) find_channels(*tab);
    auto tab = speaking_tab(tabs);
    engine.set_whisper_list(tab ? listed(*tab) : nullptr);
}

}  // namespace kq
