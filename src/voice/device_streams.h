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

// The next 10 ms at 48 kHz; false = silence, and nothing else in sight.
using Mix = std::function<bool(std::span<float, 480> left, std::span<float, 480> right)>;

// Brings the mix to a device: its sample rate, its channels, the portions that it asks for.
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
// the devices: what is lost is opened again, and a chosen device that comes back is taken again.
class DeviceStreams {
  public:
    using Time = std::chrono::steady_clock::time_point;
    // `closed`: what the microphone gave so far is over, whatever it gives later.
    DeviceStreams(AudioSystem& audio, Record record, std::function<void()> closed, Mix mix);

    // There are other devices, or other usual ones.
    void devices_changed() { look_again = true; }
    // To be called at every change, and twice a second. A new generation opens everything anew. `connected`:
    // others may hear the microphone.
    void keep(const VoiceSettings& settings, unsigned generation, bool microphone_wanted, bool connected,
              Time now);

    void wake() {
        if (output) output->wake();
    }
    bool microphone_runs() const { return input && input->runs(); }

    // Whoever has muted his microphone in the system's mixer wants to be heard by no other that takes its
    // place, because one was pulled out or plugged in. That is not opened before his own switch is off.
    bool is_muted_in_mixer() const { return muted; }
    bool waits_for_switch() const { return waits; }
    void switch_is_off() { waits = false; }
    void switch_is_on() {
        if (!waits && !muted_before.empty()) user_has_looked();
    }

    Error error() const;  // for the user; without text: all is well
    // He knows which microphone hears him.
    void user_has_looked() {
        missing.clear();
        muted_before.clear();
        look_again = true;
    }

  private:
    struct Choice {
        std::string input, output;
        // The server moves streams with these, also from a device that the user has chosen here.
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
    Error input_trouble, output_trouble;  // why they are not open
    // Microphones as the user knows them.
    std::set<std::string> seen;        // those that were there when one was last chosen, and still are
    std::string hearing, spoken_into;  // now, and the last one that was open for a while
    std::string missing;               // he has pulled it out, and may not know that another one hears him
    std::map<std::string, Time> there_since;
    bool muted = false;        // in the system's mixer: the one that hears him
    bool silenced = false;     // and others would have heard him
    std::string muted_before;  // another one is in its place, and his own switch is off for that
    bool waits = false;        // until it is
    Error notice;  // about the microphone as the system has it: it may be open, and nobody hears anything
};

}  // namespace kq
