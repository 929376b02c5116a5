#pragma once

#include <cstdint>
#include <limits>
#include <span>

#include "voice/voice_settings.h"

namespace kq {

// How loud a 20 ms frame is, 0 to 100, from the sum of its squared samples. 50 is about -26 dBFS.
float frame_level(float energy);

// The gate stays closed while all samples of the device are smaller than this. 0 = it may open at any time,
// infinity = no sound opens it.
float opening_amplitude(const VoiceSettings& settings, bool ptt_held);

// Decides, frame by frame, whether the microphone is open: push-to-talk and voice activity detection.
class VoiceGate {
  public:
    // `voice` is the denoiser's probability that the frame holds a voice.
    bool is_open(const VoiceSettings& settings, float level, float voice, bool ptt_held);
    void reset() { *this = {}; }

  private:
    bool loud_enough(float level, float threshold);
    bool is_speech(float voice);

    // Samples since the level last reached the threshold.
    std::uint64_t quiet_samples = std::numeric_limits<std::int64_t>::max();
    bool speaking = false;
    float doubt = 0;  // seconds without a voice while speaking
};

// Brings the speaker to an even loudness, chunk by chunk: automatic gain control.
class AutoGain {
  public:
    void apply(std::span<float> chunk);

  private:
    float gain = 1;
    float level = 0;  // average loudness, pauses left out; 0 = none yet
};

}  // namespace kq
