#include "voice/capture_queue.h"

#include <array>
#include <cmath>
#include <numeric>
#include <utility>

namespace kq {
namespace {

constexpr std::size_t seconds_until_rest = 2;
constexpr std::size_t kept_ms = 100;

}  // namespace

void CaptureQueue::push(std::span<const float> samples, AudioFormat format, float of_interest) {
    std::unique_lock guard(lock);
    // What was kept is meant for a voice that opens the microphone, not for a key.
    if (rate != format.rate || (resting && of_interest == 0)) queue.clear();
    rate = format.rate;

    std::array<float, 256> mono;
    for (std::size_t channels = std::max(format.channels, 1u); !samples.empty();) {
        std::size_t count = 0;
        for (; count < mono.size() && !samples.empty(); ++count) {
            auto moment = samples.first(std::min(channels, samples.size()));
            samples = samples.subspan(moment.size());
            mono[count] = std::accumulate(moment.begin(), moment.end(), 0.0f) / float(moment.size());
            dull = std::abs(mono[count]) < of_interest ? dull + 1 : 0;
        }
        lost += queue.push(std::span(mono).first(count));
    }

    resting = dull > seconds_until_rest * rate;
    if (resting) {
        std::size_t kept = std::isfinite(of_interest) ? rate * kept_ms / 1000 : 0;
        queue.drop(queue.size() - std::min(kept, queue.size()));
        gap = true;
    }
    bool ready = has_frame();
    guard.unlock();
    if (ready) changed.notify_one();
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

std::size_t CaptureQueue::take_lost() {
    std::lock_guard guard(lock);
    return std::exchange(lost, 0);
}

}  // namespace kq
