#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/values_by_owner.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// Whom the user reaches while they hold a whisper key.
struct WhisperKey {
    std::vector<std::string> unique_ids;
    std::vector<std::uint64_t> channel_ids;
    std::vector<std::uint16_t> client_ids;
    std::string label;
    std::string server;              // the server of the channels; empty = the one that hears the user
    bool to_chosen = false;          // also reaches the people whom a plugin has chosen last
    std::uint64_t target_count = 0;  // how many people and channels the user has chosen
};
WhisperKey read_whisper_key(const Json& entry);  // from a page's request

// Decides who hears a whisper: the people of the whisper key that the user holds, or the people who were
// chosen with `choose_target`. Also stores the whisper lists. If there is such a list for a server, only the
// people on it hear the user there while the user does not whisper. Runtime thread only.
class Whispers {
  public:
    Whispers(TabRegistry& tabs, VoiceEngine& engine);

    // The owner of all whispers that the user starts in our pages. The pages share one owner, so that one
    // page can change or end a whisper that another page has started.
    const Scope user;

    std::function<void()> changed = [] {};  // called when the whisper target or a whisper list has changed

    // Chooses who hears the next whisper. `target` has the form that pages use. Its client numbers belong to
    // the server in "connectionId", or, without "connectionId", to the server that hears the user.
    // `owner` is the scope of the user or of a plugin. If several of them have chosen people, the newest
    // choice counts. A choice ends when the scope ends, or when its owner passes null.
    void choose_target(const Scope& owner, Json target);
    // Returns whom the present whisper reaches. If the user is not whispering, returns the target that was
    // last set with `choose_target`.
    Json target() const;
    // Any page of ours may end a whisper that another has begun.
    void start();  // whispers to the chosen target
    void stop();

    void set_keys(std::map<std::string, WhisperKey> keys);  // by the key's id
    // Sets which whisper keys the user holds now. A whisper lasts until its key is released. If the user
    // still holds another whisper key then, its whisper begins at once, so that no word in between reaches
    // everybody. If several keys are pressed at the same time, the whisper of the first one in `ids` begins.
    void hold(std::vector<std::string> ids);
    bool is_held_by(const std::string& id) const { return engine.is_whispering() && source == id; }
    // The people who hear the present whisper, as the server knows them now: since the whisper began, some
    // may have come, left or got other client numbers. nullopt = the user is not whispering.
    std::optional<WhisperTargets> reached() const;

    // Sets a whisper list: the only people on a server who hear the user while no whisper key is held. The
    // list is kept while the user is muted or speaks on another server, after a new login, and for the next
    // start. Otherwise words for a few people could suddenly reach everybody.
    //
    // A server may number its channels anew when it restarts. So after each login, a channel on the list only
    // hears the user if it has the same id and name as before. From then on it may be renamed.
    Result<> set_list(const Json& list);  // "connectionId" as in `choose_target`
    // The people on the whisper list who are on the server now. nullopt = there is no list, and everybody
    // hears the user.
    std::optional<WhisperTargets> list(Tab& tab) const;
    // Call this when the microphone moves to another tab, after each login, and when channels have changed.
    void follow_tabs();

  private:
    struct Target {
        Json shown;
        std::shared_ptr<const Audience> people;
    };
    struct List {
        std::vector<std::string> people;  // their unique ids
        std::vector<std::uint64_t> channels;
        std::vector<std::string> channel_names;  // in the same order as `channels`
    };

    std::shared_ptr<Tab> server_of_wish(const Json& wish) const;
    void keep_lists();
    void find_channels(Tab& tab);
    // the people and channels on the tab's whisper list; null = there is no list
    std::shared_ptr<const Audience> listed(Tab& tab) const;
    void begin(const std::string& id);
    // Ends the present whisper. If the user still holds another whisper key, the whisper of that key begins.
    void begin_next_or_stop();
    // Whispers to those people of the target who are on the server. If none of them is there, nobody hears
    // the user, because the words are not meant for everybody.
    void whisper_to(const Target& target, std::uint64_t wanted);

    TabRegistry& tabs;
    VoiceEngine& engine;

    std::map<std::string, WhisperKey> keys;
    std::vector<std::string> held;
    ValuesByOwner<Target> targets{[this] { changed(); }};
    Target held_target;  // whom the present whisper reaches, or the last one if there is none now
    std::string source;  // what started the present whisper: the id of a key or list; may be empty
    std::map<std::string, List> lists;  // whisper lists, by server
    // Until this time, the program reports no further error about the target of a whisper. Users press a
    // whisper key repeatedly, and each press could cause the same error again.
    Time complain_at;
};

}  // namespace kq
