#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "platform/audio.h"
#include "voice/resampler.h"
#include "voice/voice_settings.h"

namespace kq {

namespace failure {
constexpr std::string_view microphone = "microphone", loudspeaker = "loudspeaker";
}

// Fills in the next 10 ms at 48 kHz. Returns false for silence, when no sound is expected soon.
using Mix = std::function<bool(std::span<float, 480> left, std::span<float, 480> right)>;

// Adapts the mix to a device: to its sample rate, its channels, and the portions that it asks for.
class PlaybackFeed {
  public:
    explicit PlaybackFeed(Mix mix);
    bool fill(std::span<float> samples, AudioFormat format);

  private:
    Mix mix;
    Resampler to_left, to_right;
    std::vector<float> left, right;  // at the device's rate
    std::size_t position = 0;
};

// The device that the settings mean: the one with the id, else the one with the stored name, else the
// default.
std::string choose_device(const std::vector<std::string>& devices, const std::string& default_device,
                          const std::string& id, const std::string& stored_name);

// Keeps the loudspeakers open all the time, and the microphone while it is needed. Follows the settings and
// the devices: reopens lost streams, and returns to the chosen device when it is plugged in again.
class DeviceStreams {
  public:
    using Time = std::chrono::steady_clock::time_point;
    // `closed` is called when the microphone is closed or reopened: later sound does not continue the earlier
    // one.
    DeviceStreams(AudioSystem& audio, Record record, std::function<void()> closed, Mix mix);

    // Call this when the list of devices or the default devices have changed.
    void devices_changed() { look_again = true; }
    // To be called at every change, and twice a second. A new `generation` is a request to reopen the
    // devices. `connected`: others may hear the microphone.
    void keep(const VoiceSettings& settings, unsigned generation, bool microphone_wanted, bool connected,
              Time now);

    void wake() {
        if (output) output->wake();
    }
    bool microphone_runs() const { return input && input->runs(); }

    // The user may have muted their microphone in the system's mixer. If another microphone then takes its
    // place, because one was unplugged or plugged in, it must not hear the user: it is not opened until the
    // program's own microphone switch is off.
    bool is_muted_in_mixer() const { return muted; }
    bool waits_for_switch() const { return waits; }
    void switch_is_off() { waits = false; }
    void switch_is_on() {
        if (!waits && !muted_before.empty()) user_has_looked();
    }

    Error error() const;  // to show to the user; empty text = no problem
    // Call this when the user has seen which microphone hears them, and needs no warning any more.
    void user_has_looked() {
        missing.clear();
        muted_before.clear();
        look_again = true;
    }

  private:
    struct Choice {
        std::string input, output;
        // When a default device changes, the sound server moves streams to it, even those of a device that
        // the user has chosen in this program. So these streams have to be reopened.
        std::string default_input, default_output;
        bool operator==(const Choice&) const = default;
    };

    Choice choose(const VoiceSettings& settings, bool is_told, Time now);
    void follow_microphone(const AudioDevices& devices, const std::string& device, bool is_told, Time now);
    void open_output();
    void open_input(bool wanted);
    StreamLost on_lost(const char* which);

    struct Losses {
        std::mutex lock;
        std::vector<std::string> reasons;
    };

    AudioSystem& audio;
    Record record;
    std::function<void()> closed;
    Mix mix;
    std::shared_ptr<Losses> losses = std::make_shared<Losses>();
    std::unique_ptr<AudioStream> input, output;
    Choice chosen;
    unsigned opened_generation = 0;
    bool microphone_was_wanted = false;
    std::optional<Time> reopen_at;
    bool look_again = false;
    Time looked_at{};
    Error input_trouble, output_trouble;  // why a stream could not be opened
    // Names of microphones as the user knows them: one device may have several.
    std::set<std::string> seen;        // plugged in when a microphone was last in use, and still there
    std::string hearing, spoken_into;  // the microphone in use, and the last one that was open for a while
    std::string missing;  // unplugged by the user, who may not know that another microphone hears them
    std::map<std::string, Time> there_since;
    bool muted = false;     // the microphone in use is muted in the system's mixer
    bool silenced = false;  // without `muted` others would have heard the user
    // The muted microphone that another one has replaced, for which the program's switch is turned off.
    std::string muted_before;
    bool waits = false;  // the new microphone stays closed until the program's switch is off
    // A warning for the user: another microphone has taken the place of theirs, or theirs is muted in the
    // system's mixer.
    Error notice;
};

}  // namespace kq
