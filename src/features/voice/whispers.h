#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "runtime/wishes.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// The people and channels behind a key that whispers to them while it is pressed.
struct WhisperKey {
    std::vector<std::string> unique_ids;
    std::vector<std::uint64_t> channel_ids;
    std::vector<std::uint16_t> client_ids;
    std::string label;
    std::string server;              // whose the channels are; empty = whichever hears the user
    bool to_chosen = false;          // also to whom somebody beside the user has chosen last: a plugin
    std::uint64_t target_count = 0;  // as many as the user had chosen
};
WhisperKey read_whisper_key(const Json& entry);  // as the pages describe it

// Whom a whisper reaches: who was chosen for one, whom each whisper key means, and who alone hears the user
// on a server while no whisper is held. Runtime thread only.
class Whispers {
  public:
    Whispers(TabRegistry& tabs, VoiceEngine& engine);

    // Whose our pages' choices are: what one has begun, any other may change or end.
    const Scope user;

    std::function<void()> changed = [] {};  // whom a whisper reaches

    // The last one who chooses decides, until his choice ends with him or he takes it back. Numbers of people
    // mean those who have them now, on the server that the target names ("connectionId") or else on the one
    // that hears the user.
    void choose_target(const Scope& owner, Json target);  // as the pages describe it; null = none
    Json target() const;  // during a whisper those whom it reaches, whoever chooses others meanwhile
    // What our pages begin is the user's: any of them may end it.
    void start();  // to the chosen target
    void stop();

    void set_keys(std::map<std::string, WhisperKey> keys);  // by id
    // The keys that are held now. The first one pressed begins a whisper, of several at once the first in the
    // list; another waits until a release has ended it, and begins then, without a word for all in between.
    void hold(std::vector<std::string> ids);
    bool is_held_by(const std::string& id) const { return engine.is_whispering() && source == id; }
    // Who hears the whisper that is held, while people come, go and get other numbers. None = no whisper.
    std::optional<WhisperTargets> reached() const;

    // Who hears the user on a server while no whisper is held: kept while he is muted, over a new login,
    // while another server hears him, and for the next start. What he has said to a few is never for all only
    // because he was elsewhere. A channel that has got another name is not the one that he has chosen.
    Result<> set_list(const Json& list);                       // the server as for a target
    std::optional<WhisperTargets> list(const Tab& tab) const;  // who is there; none = everybody hears
    void follow_microphone();

  private:
    struct Target {
        Json shown;
        std::shared_ptr<const Audience> people;
    };

    std::shared_ptr<Tab> server_of_wish(const Json& wish) const;
    void keep_lists();
    void begin(const std::string& id);
    void go_on();  // with the next key that is held, or with none
    // Whispers to whoever of the audience is there: to nobody, rather than to everybody, if nobody is.
    void whisper_to(const Target& target, std::uint64_t wanted);

    TabRegistry& tabs;
    VoiceEngine& engine;

    std::map<std::string, WhisperKey> keys;
    std::vector<std::string> held;
    Wishes<Target> targets{[this] { changed(); }};
    Target held_target;  // of the present whisper, or the last one
    std::string source;  // the key or list that started the present whisper; empty = neither
    std::map<std::string, std::shared_ptr<const Audience>> lists;  // by server
    Time complain_at;  // not before: one error is enough for an impatient user
};

}  // namespace kq
