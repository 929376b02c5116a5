#pragma once

#include "features/voice/recording.h"
#include "features/voice/sound_keys.h"
#include "features/voice/talk_keys.h"
#include "features/voice/whispers.h"
#include "ipc/router.h"
#include "runtime/line_state.h"
#include "session/registry.h"
#include "voice/voice_engine.h"

namespace kq {

// How somebody beside the user wants a person to be heard: factors on what the user has chosen. Only what is
// given changes.
struct AudioFactors {
    std::optional<double> volume;
    std::optional<bool> muted;
};

// The user's voice on the open tabs: connects the engine with them, and answers the channels "voice:...".
// Runtime thread only.
class Voice {
  public:
    Voice(Router& router, TabRegistry& tabs, AudioSystem& audio, Keyboard& keyboard);
    Voice(const Voice&) = delete;

    Json state() const;  // as the pages see it
    void show_state();   // "voice:on-state-changed", if there is something new

    void close_microphone();  // on every server
    // Who opens his laptop in the morning does not think of the evening before. Who talks by key need not.
    void close_after_sleep();
    std::function<std::int64_t()> slept = seconds_slept;

    // How the user wants to hear a person, whatever number he has now.
    void set_person_audio(const std::string& unique_id, const ClientAudio& change);
    // For a client, as long as he is there. Holds until the owner ends, or the user himself decides about
    // that person.
    void set_factors(const Scope& owner, Tab& tab, std::uint16_t client_id, const AudioFactors& change);
    // Whoever puts people somewhere says here where they are heard. Asked for each packet; all of them count.
    using Place = std::function<StereoGains(Tab& tab, std::uint16_t client_id, const PropertyMap& client)>;
    std::vector<Place> places;
    // The user has chosen how he hears somebody.
    std::vector<std::function<void(const std::string& unique_id)>> choices;
    // How a client is heard when all have had their say: his voice, and whatever else comes from him.
    ClientAudio audio_of(const std::string& connection_id, std::uint16_t client_id) const;

    TabRegistry& tabs;
    VoiceEngine engine;
    // As they are now, for the next start.
    void keep_settings() const { keep(engine.settings()); }
    Whispers whispers;
    TalkKeys keys;
    SoundKeys sound_keys{tabs};
    Recording recording;
    Scope sent_sound;  // the last that a plugin has played to the others: they hear one at a time

  private:
    void play(const std::string& connection_id, VoicePacket packet);
    const PropertyMap* person(Tab& tab, std::int64_t clid) const;  // in view or not; null = unknown

    const std::function<void(VoiceSettings)> keep;
    // By unique id.
    std::map<std::string, ClientAudio> people;
    using Login = std::pair<std::string, std::uint16_t>;  // connection and number there
    std::map<std::string, std::map<Login, Wishes<AudioFactors>>> factors;
    Json shown_state;
    std::int64_t slept_before = slept();
};

// Devices, settings and sounds.
void add_sound_requests(Router& router, Voice& voice);
// Push-to-talk, whispers and hotkeys.
void add_talk_key_requests(Router& router, Voice& voice);

}  // namespace kq
