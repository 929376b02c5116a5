#include "voice/capture_queue.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace kq {
namespace {

constexpr std::size_t seconds_until_rest = 2;
constexpr std::size_t seconds_until_large_portions = 5;
// During a long silence, the queue contains only the last 100 ms of sound. When the user speaks again, this
// sound is sent first, so that the beginning of the first word is not missing. That causes no delay, because
// listeners also buffer 100 ms before they play anything.
constexpr std::size_t first_ms = 100;
// The queue remembers the loudest sample of each of the microphone's sound channels. Within a second, the
// remembered value shrinks by this factor. Otherwise a single loud click, for example when a cable is plugged
// in, would count for ever.
constexpr float fading = 0.5f;

}  // namespace

bool CaptureQueue::push(std::span<const float> samples, AudioFormat format, float of_interest) {
    std::unique_lock guard(lock);
    if (std::exchange(rate, format.rate) != format.rate) queue.clear();
    std::size_t channels = std::max(format.channels, 1u);
    if (resting) {
        // If the microphone opens because the user speaks, the sound from just before is sent, too. If it
        // opens because the user presses a key, that sound is not needed.
        std::size_t wanted = of_interest > 0 ? rate * first_ms / 1000 : 0;
        std::size_t kept = wanted - std::min(wanted, samples.size() / channels);
        queue.drop(queue.size() - std::min(kept, queue.size()));
    }

    const float faded = std::pow(fading, float(samples.size() / channels) / float(std::max(rate, 1u)));
    for (float& peak : loudest) peak *= faded;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        float& peak = loudest[std::min(i % channels, loudest.size() - 1)];
        peak = std::max(peak, std::abs(samples[i]));
    }
    const float least = std::ranges::max(loudest) / 10;
    auto mix = [&](std::span<const float> moment) {
        float sum = 0, count = 0;
        for (std::size_t channel = 0; channel < std::min(moment.size(), loudest.size()); ++channel)
            if (loudest[channel] >= least) sum += moment[channel], ++count;
        return sum / std::max(count, 1.0f);
    };

    std::array<float, 256> mono;
    while (!samples.empty()) {
        std::size_t count = 0;
        for (; count < mono.size() && !samples.empty(); ++count) {
            auto moment = samples.first(std::min(channels, samples.size()));
            samples = samples.subspan(moment.size());
            mono[count] = mix(moment);
            dull = std::abs(mono[count]) < of_interest ? dull + 1 : 0;
        }
        lost += queue.push(std::span(mono).first(count));
    }

    resting = dull > seconds_until_rest * rate;
    gap |= resting;
    // If `of_interest` is infinite, the microphone is closed, and even loud sound does not open it. So delete
    // the sound in the queue. Otherwise others would hear this old sound when the user opens the microphone
    // later.
    if (resting && std::isinf(of_interest)) queue.clear();
    bool ready = has_frame(), hurry = dull <= seconds_until_large_portions * rate;
    guard.unlock();
    if (ready) changed.notify_one();
    return hurry;
}

bool CaptureQueue::has_frame() const {
    return !resting && queue.size() >= std::max(rate / 50, 1u);
}

void CaptureQueue::take(Sound& sound, std::chrono::milliseconds patience) {
    std::unique_lock guard(lock);
    changed.wait_for(guard, patience, [&] { return has_frame() || closed; });
    sound.samples.resize(has_frame() ? queue.size() : 0);
    queue.pop(sound.samples);
    sound.rate = rate;
    sound.after_gap = !sound.samples.empty() && std::exchange(gap, false);
}

void CaptureQueue::close() {
    std::lock_guard guard(lock);
    closed = true;
    changed.notify_all();
}

void CaptureQueue::clear() {
    std::lock_guard guard(lock);
    queue.clear();
    loudest = {};
    gap = true;
}

std::size_t CaptureQueue::take_lost() {
    std::lock_guard guard(lock);
    return std::exchange(lost, 0);
}

}  // namespace kq
