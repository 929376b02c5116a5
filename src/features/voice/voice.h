#pragma once

#include "features/voice/recording.h"
#include "features/voice/sound_keys.h"
#include "features/voice/talk_keys.h"
#include "features/voice/whispers.h"
#include "ipc/router.h"
#include "runtime/network_state.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// How a plugin wants a person to be heard. `volume` is a factor on the volume that the user has chosen.
// Members without a value change nothing.
struct AudioFactors {
    std::optional<double> volume;
    std::optional<bool> muted;
};

// The user's voice on all tabs. Connects the voice engine with the tabs, and answers the requests
// "voice:...". Runtime thread only.
class Voice {
  public:
    Voice(Router& router, TabRegistry& tabs, AudioSystem& audio, Keyboard& keyboard);
    Voice(const Voice&) = delete;

    Json state() const;  // for the pages
    void show_state();   // emits "voice:on-state-changed" if the state has changed

    // Mutes the user after the computer has slept for long, because the user has probably forgotten that the
    // microphone was on. With push-to-talk this is not necessary: nobody hears the user until they press the
    // key.
    void close_after_sleep();
    std::function<std::int64_t()> slept = seconds_slept;

    // Sets how the user wants to hear the person with this unique id, whatever client number the person has.
    void set_person_audio(const std::string& unique_id, const ClientAudio& change);
    // Changes how a client is heard. `owner` is the scope of the plugin that wants the change. The change
    // ends when the plugin ends, when the client leaves the server, or when the user sets this person's
    // volume or mutes them.
    void set_factors(const Scope& owner, Tab& tab, std::uint16_t client_id, const AudioFactors& change);
    // A feature that places people around the user adds a function here, which returns how loud each ear
    // hears a person. All of them are called for each voice packet, and their results are multiplied.
    using Place = std::function<StereoGains(Tab& tab, std::uint16_t client_id, const PropertyMap& client)>;
    std::vector<Place> places;
    // Called when the user has changed the volume or mute of a person.
    std::vector<std::function<void(const std::string& unique_id)>> choices;
    // How a client is heard. This combines the user's own settings for the person, the changes by
    // `set_factors`, and the results of the functions in `places`. It applies to the client's voice and to
    // every other sound that the client sends.
    ClientAudio audio_of(const std::string& connection_id, std::uint16_t client_id) const;

    TabRegistry& tabs;
    VoiceEngine engine;
    // Stores the voice engine's settings for the next start of the program.
    void keep_settings() const { keep(engine.settings()); }
    Whispers whispers;
    TalkKeys keys;
    SoundKeys sound_keys{tabs};
    Recording recording;
    // A plugin can send a sound to other people. This scope belongs to the last such sound, which stops when
    // the scope ends. People can hear only one such sound at a time, so a new sound ends the scope of the
    // previous one.
    Scope sent_sound;

  private:
    void play(const std::string& connection_id, VoicePacket packet);
    // Returns the properties of a client, also of a person who whispers to the user from a channel that the
    // user cannot see. Null = unknown.
    const PropertyMap* person(Tab& tab, std::int64_t clid) const;

    const std::function<void(VoiceSettings)> keep;
    // How the user wants to hear each person, by unique id.
    std::map<std::string, ClientAudio> people;
    // a client on a server: the connection's id and the client number
    using Login = std::pair<std::string, std::uint16_t>;
    std::map<std::string, std::map<Login, ValuesByOwner<AudioFactors>>> factors;
    Json shown_state;
    std::int64_t slept_before = slept();
};

// Registers the handlers for requests about sound devices, sound settings and sounds.
void add_sound_requests(Router& router, Voice& voice);
// Registers the handlers for requests about push-to-talk, whispers and hotkeys.
void add_talk_key_requests(Router& router, Voice& voice);

}  // namespace kq
