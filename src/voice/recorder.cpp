#include "voice/recorder.h"

#include "base/numbers.h"
#include "voice/wav.h"

namespace kq {
namespace {

constexpr std::size_t most_samples = longest_recording.count() * 48000;

std::int16_t to_16_bit(float sample) {
    return saturate<std::int16_t>(double(sample) * 32767);
}

std::vector<std::int16_t> both(std::vector<std::int16_t> take, std::vector<std::int16_t> other) {
    if (take.size() < other.size()) take.swap(other);
    for (std::size_t i = 0; i < other.size(); ++i)
        take[i] = saturate<std::int16_t>(double(take[i]) + other[i]);
    return take;
}

}  // namespace

void Recorder::start() {
    {
        std::lock_guard guard(lock);
        for (auto side : {&said, &heard}) {
            side->clear();
            side->reserve(most_samples);  // address space; memory is used as the take grows
        }
        running = true;
    }
    started();
}

std::vector<std::uint8_t> Recorder::stop() {
    running = false;
    std::vector<std::int16_t> mine, theirs;
    {
        std::lock_guard guard(lock);
        mine.swap(said);
        theirs.swap(heard);
    }
    auto take = both(std::move(mine), std::move(theirs));
    if (std::ranges::all_of(take, [](std::int16_t sample) { return sample == 0; })) return {};
    return encode_wav(take);
}

void Recorder::add_said(std::span<const Frame> sent) {
    if (!running) return;
    std::lock_guard guard(lock);
    // All but the last one were held back till now: silence stands in their place.
    std::size_t held_back = sent.size() > 1 ? (sent.size() - 1) * frame_samples : 0;
    if (said.size() + frame_samples > said.capacity()) return;
    said.resize(said.size() - std::min(held_back, said.size()));
    for (const Frame& frame : sent) std::ranges::transform(frame, std::back_inserter(said), to_16_bit);
    if (sent.empty()) said.resize(said.size() + frame_samples);
}

void Recorder::add_heard(std::span<const float, chunk_samples> chunk) {
    if (!running) return;
    std::lock_guard guard(lock);
    // The room was taken at the start.
    if (heard.size() + chunk.size() <= heard.capacity())
        std::ranges::transform(chunk, std::back_inserter(heard), to_16_bit);
}

std::vector<std::int16_t> Recorder::samples_from(std::size_t first) {
    constexpr std::size_t second = 48000;
    std::unique_lock guard(lock);
    // The two sides bring their parts at different times.
    std::size_t length = std::max(said.size(), heard.size());
    std::size_t end = std::min(length - std::min(length, 2 * second), first + 10 * second);
    auto part = [&](const std::vector<std::int16_t>& side) {
        auto at = [&](std::size_t sample) {
            return side.begin() + std::ptrdiff_t(std::min(sample, side.size()));
        };
        return first < end ? std::vector(at(first), at(end)) : std::vector<std::int16_t>();
    };
    auto mine = part(said), theirs = part(heard);
    guard.unlock();
    return both(std::move(mine), std::move(theirs));
}

}  // namespace kq
