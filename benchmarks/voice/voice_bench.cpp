#include <benchmark/benchmark.h>

#include "voice/microphone.h"
#include "voice/mixer.h"
#include "voice/sound.h"

namespace kq {
namespace {

// Mixes 10 ms of sound for a user who hears 50 people at once. Each voice comes from another direction.
void mix_block(benchmark::State& state) {
    Microphone microphone;
    VoiceSettings settings{.voice_activation = false};
    auto speech = babble(0.5);
    std::vector<std::string> payloads;
    for (std::size_t at = 0; at + chunk_samples <= speech.size(); at += chunk_samples)
        if (microphone.add(std::span(speech).subspan(at).first<chunk_samples>(), settings))
            for (auto& packet : microphone.finish_frame(settings, {.can_transmit = true}).packets)
                payloads.push_back(packet.payload);

    Mixer mixer;
    for (std::uint16_t client = 1; client <= 50; ++client)
        mixer.set_client_audio("tab", client, {.position = StereoGains{0.5f, 0.02f * float(client)}});
    std::uint16_t sequence = 0;
    auto receive = [&] {
        for (std::uint16_t client = 1; client <= 50; ++client)
            mixer.receive(
                "tab",
                {.client_id = client, .sequence = sequence, .payload = payloads[sequence % payloads.size()]},
                {});
        ++sequence;
    };
    for (int i = 0; i < 8; ++i) receive();
    std::array<float, 480> left, right;
    bool second = false;
    for (auto _ : state) {
        mixer.mix(left, right, 0.02f);
        benchmark::DoNotOptimize(left);
        state.PauseTiming();
        if ((second = !second)) receive();
        state.ResumeTiming();
    }
}
BENCHMARK(mix_block)->Unit(benchmark::kMicrosecond);

// Turns 20 ms of speech into a packet, with echo cancellation, noise suppression, gain control and voice
// activation.
void capture_frame(benchmark::State& state) {
    Microphone microphone;
    VoiceSettings settings{.noise_suppression_strength = 100,
                           .auto_gain = true,
                           .echo_cancellation = true,
                           .voice_activation_mode = "hybrid"};
    auto speech = babble(2), played = tone(2, 0.1f);
    std::size_t at = 0;
    for (auto _ : state) {
        for (int half = 0; half < 2; ++half) {
            microphone.played(std::span(played).subspan(at).first<chunk_samples>());
            microphone.add(std::span(speech).subspan(at).first<chunk_samples>(), settings);
            at = (at + chunk_samples) % speech.size();
        }
        // As if the user held a whisper key. Otherwise the voice activation would drop some frames.
        auto frame = microphone.finish_frame(settings, {.can_transmit = true, .whisper_held = true});
        if (frame.packets.empty()) state.SkipWithError("nothing was sent");
        benchmark::DoNotOptimize(frame);
    }
}
BENCHMARK(capture_frame)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace kq
