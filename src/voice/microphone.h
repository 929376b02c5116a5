#pragma once

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "voice/denoiser.h"
#include "voice/echo_canceller.h"
#include "voice/voice_gate.h"
#include "voice/voice_types.h"

struct OpusEncoder;

namespace kq {

constexpr std::size_t chunk_samples = 480;  // 10 ms at 48 kHz
constexpr std::size_t frame_samples = 960;  // 20 ms, one packet
using Frame = std::array<float, frame_samples>;

// What decides about a frame, besides the microphone's sound: held keys, the connection, and a sound file
// that is sent along.
struct TalkControls {
    bool can_transmit = false;
    bool ptt_held = false;
    bool whisper_held = false;
    std::shared_ptr<const Audience> whisper;  // who hears the frame; none = everybody in the channel
    const Frame* sound = nullptr;             // sent whether or not the microphone is open
    bool sound_replaces_microphone = false;
    std::string connection_id;
};

struct MicrophoneFrame {
    float level = 0;  // 0 to 100, as the user sees it
    std::vector<UplinkFrame> packets;
    // The sound as the others hear it. The last entry is this frame; the entries before it were held back
    // until now.
    std::vector<Frame> sent;
};

// From microphone samples to packets: volume, echo, noise, gain, the decision whether to send, Opus.
// Does no waiting and knows no devices: chunks go in, packets come out.
class Microphone {
  public:
    Microphone();
    ~Microphone();
    bool works() const { return encoder != nullptr; }

    // What the loudspeakers played, for the echo canceller.
    void played(std::span<const float, chunk_samples> chunk);

    // Adds the next 10 ms. Returns true when they complete a frame: then `finish_frame` must follow.
    bool add(std::span<const float, chunk_samples> chunk, const VoiceSettings& settings);
    MicrophoneFrame finish_frame(const VoiceSettings& settings, const TalkControls& controls);
    void begin_frame();  // starts with the next chunk, and drops a frame that is only half full

    // Call this when the device brings no more sound: ends the spurt, if there is one.
    std::optional<UplinkFrame> stop();

  private:
    std::optional<UplinkFrame> end_spurt();
    void send(const Frame& frame, const TalkControls& controls, std::vector<UplinkFrame>& packets);

    std::unique_ptr<OpusEncoder, void (*)(OpusEncoder*)> encoder;
    Denoiser denoiser;
    std::optional<EchoCanceller> echo;
    AutoGain auto_gain;
    VoiceGate gate;

    std::array<float, chunk_samples> noisy{};  // the last chunk as it was before the denoiser
    Frame frame{};
    bool half_full = false;
    float energy = 0;
    float voice = 0;  // the denoiser's highest probability within the frame

    struct Spurt {
        std::shared_ptr<const Audience> whisper;  // the audience of its last frame
        std::string connection_id;
    };
    std::optional<Spurt> spurt;
    int after_whisper = 0;     // for how many more frames the channel does not hear the microphone
    std::deque<Frame> unsent;  // the last moments before voice activation opened the microphone
};

}  // namespace kq
