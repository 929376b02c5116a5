#include "voice/echo_canceller.h"

#include <webrtc/modules/audio_processing/include/audio_processing.h>

#include <algorithm>

namespace kq {

struct EchoCanceller::State {
    std::unique_ptr<webrtc::AudioProcessing> processing;
    webrtc::StreamConfig format{48000, 1};
    float scratch[480];
};

EchoCanceller::EchoCanceller() : state(std::make_unique<State>()) {
    webrtc::Config config;
    config.Set<webrtc::ExtendedFilter>(new webrtc::ExtendedFilter(true));
    config.Set<webrtc::DelayAgnostic>(new webrtc::DelayAgnostic(true));
    state->processing.reset(webrtc::AudioProcessing::Create(config));
    state->processing->echo_cancellation()->Enable(true);
    state->processing->high_pass_filter()->Enable(false);
}

EchoCanceller::~EchoCanceller() = default;

void EchoCanceller::played(std::span<const float, 480> chunk) {
    const float* in = chunk.data();
    float* out = state->scratch;
    state->processing->ProcessReverseStream(&in, state->format, state->format, &out);
}

void EchoCanceller::process(std::span<float, 480> chunk) {
    // A first guess; the filter finds the real delay by itself, but refuses to work without a guess.
    state->processing->set_stream_delay_ms(60);
    const float* in = chunk.data();
    float* out = state->scratch;
    if (state->processing->ProcessStream(&in, state->format, state->format, &out) != 0) return;
    std::ranges::copy(state->scratch, chunk.begin());
}

}  // namespace kq
