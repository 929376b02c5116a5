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

// Sound devices are identified by the names that users see. No two devices have the same name.
struct AudioDevices {
    std::vector<std::string> inputs;
    std::vector<std::string> outputs;
    std::string default_input;  // empty = no default device
    std::string default_output;
    // microphones that are muted in the system's mixer, or have the volume 0 % in it
    std::set<std::string> muted_inputs;
    bool program_is_muted = false;  // the system's mixer mutes everything that this program records
    // Devices that cannot be used now, because nothing is plugged into their socket.
    std::set<std::string> unplugged_inputs, unplugged_outputs;
    // Bluetooth devices that can only play sound now, because the system offers no microphone for them
    std::set<std::string> bluetooth_outputs_alone;
    // For each input device with several microphones: those microphones that are plugged in, the active one
    // first.
    std::map<std::string, std::vector<std::string>> microphones;
    bool operator==(const AudioDevices&) const = default;
};

struct AudioFormat {
    std::uint32_t rate = 48000;
    std::uint32_t channels = 1;
    bool operator==(const AudioFormat&) const = default;
};

// A running stream. Its destructor ends it, and after that none of its callbacks is called any more.
class AudioStream {
  public:
    virtual ~AudioStream() = default;
    virtual AudioFormat format() const = 0;
    virtual bool runs() const { return true; }  // false while the device is starting, or delivers no sound
    virtual void wake() {}  // call this when there is new sound after `Play` has returned false
    // If the argument is true, the system may switch off the loudspeaker's device while only silence is
    // played. `wake` then takes longer.
    virtual void allow_sleep(bool) {}
};

// Samples are interleaved floats from -1 to 1. These callbacks run on a thread of the sound system that must
// never wait, so they must not use files, write to the log or hold locks for long.
//
// `Record` returns false if the user has said nothing for a long time. Until it returns true again, the
// stream may deliver larger blocks, so that the processor can sleep.
using Record = std::function<bool(std::span<const float> samples, AudioFormat format)>;
// Fills `samples` with the sound to play. Returns false if this is only silence and no sound is expected
// soon. The stream may then play silence without calling this function, until `wake` is called. So the
// processor can sleep.
using Play = std::function<bool(std::span<float> samples, AudioFormat format)>;
// Called once if the stream fails.
using StreamLost = std::function<void(std::string reason)>;

// The sound devices of this computer. Thread-safe. Calls may take up to a second if the sound server is
// starting or does not answer.
class AudioSystem {
  public:
    virtual ~AudioSystem() = default;
    virtual AudioDevices devices() = 0;
    // `changed` is called whenever the result of `devices` changes. It runs on a thread that must not wait.
    // To end these calls, pass an empty function.
    virtual void follow_devices(std::function<void()> changed) = 0;
    virtual Result<std::unique_ptr<AudioStream>> open_input(const std::string& device, Record record,
                                                            StreamLost lost) = 0;
    virtual Result<std::unique_ptr<AudioStream>> open_output(const std::string& device, Play play,
                                                             StreamLost lost) = 0;
};

// Creates the sound system. The devices keep their names when the program restarts, if the caller stores
// these names. Whenever the names change, `keep` gets all of them as JSON, on a thread that must not wait. At
// the next start, pass this JSON as `names`.
std::unique_ptr<AudioSystem> make_audio_system(const Json& names = {}, std::function<void(Json)> keep = {});

}  // namespace kq
