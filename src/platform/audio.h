#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace kq {

// Sound devices are known by their names, as the user reads them; no two have the same.
struct AudioDevices {
    std::vector<std::string> inputs;
    std::vector<std::string> outputs;
    std::string default_input;  // empty = there is no default
    std::string default_output;
    std::set<std::string> muted_inputs;  // in the system's mixer, or at 0 % there
    bool program_is_muted = false;       // the system's mixer mutes all that this program records
    // Devices that have nothing plugged in.
    std::set<std::string> unplugged_inputs, unplugged_outputs;
    std::set<std::string> bluetooth_outputs_alone;  // headsets whose microphone is not available now
    // For inputs with several microphones: the plugged-in ones, the active one first.
    std::map<std::string, std::vector<std::string>> microphones;
    bool operator==(const AudioDevices&) const = default;
};

struct AudioFormat {
    std::uint32_t rate = 48000;
    std::uint32_t channels = 1;
    bool operator==(const AudioFormat&) const = default;
};

// A running stream. It ends when it is destroyed; afterwards none of its functions is called any more.
class AudioStream {
  public:
    virtual ~AudioStream() = default;
    virtual AudioFormat format() const = 0;
    virtual bool runs() const { return true; }  // false while a device is still starting, or brings nothing
    virtual void wake() {}                      // there is sound to play again, see `Play`
    // Whether the device of a resting loudspeaker may be switched off until `wake`, which then takes longer.
    virtual void allow_sleep(bool) {}
};

// Samples are interleaved floats from -1 to 1. These functions run on a thread of the sound system that must
// never wait: no files, no logging, no long locks.
//
// `Record` returns false if nobody has spoken for long. Until it returns true again, the stream may deliver
// larger portions, so that the processor can sleep.
using Record = std::function<bool(std::span<const float> samples, AudioFormat format)>;
// Fills in all samples. Returns false for silence if no sound is expected soon. Then the stream may go on
// with silence by itself, so that the processor can sleep, until `wake` is called.
using Play = std::function<bool(std::span<float> samples, AudioFormat format)>;
// The stream has died; called once.
using StreamLost = std::function<void(std::string reason)>;

// The sound devices of this computer. Any thread; may take up to a second while the sound server starts or
// does not answer.
class AudioSystem {
  public:
    virtual ~AudioSystem() = default;
    virtual AudioDevices devices() = 0;
    // `changed` is called whenever `devices` has something new to tell, on a thread that must not wait. An
    // empty function ends the calls.
    virtual void follow_devices(std::function<void()> changed) = 0;
    virtual Result<std::unique_ptr<AudioStream>> open_input(const std::string& device, Record record,
                                                            StreamLost lost) = 0;
    virtual Result<std::unique_ptr<AudioStream>> open_output(const std::string& device, Play play,
                                                             StreamLost lost) = 0;
};

// Devices keep their names over a restart. `keep` gets the names of all devices as JSON whenever they change,
// on a thread that must not wait. `names` is what `keep` got last.
std::unique_ptr<AudioSystem> make_audio_system(const Json& names = {}, std::function<void(Json)> keep = {});

}  // namespace kq
