#include "voice/recorder.h"

#include "base/numbers.h"
#include "voice/wav.h"

namespace kq {
namespace {

constexpr std::size_t second = 48000;
constexpr std::size_t most_samples = longest_recording.count() * second;
// No device delivers its sound exactly on time. So the recording adds silence only if at least this much
// sound is missing.
constexpr std::size_t shortest_gap = second / 10;
// sound that arrives late may still change this last part of the recording
constexpr std::size_t unsettled = 2 * second;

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

void Recorder::Side::clear() {
    samples.clear();
    // this reserves only addresses and no memory yet: the system provides memory as the recording grows
    samples.reserve(most_samples);
    gap = gap_end = 0;
}

// Makes room for `count` new samples at the end of this track. `due` is the length that the track should have
// with these samples. If it would be shorter, some sound is missing, so silence is added before the new
// samples. Returns false if the recording is full.
bool Recorder::Side::make_room(std::size_t count, std::size_t due) {
    std::size_t missing = due - std::min(due, samples.size() + count);
    if (missing < shortest_gap) missing = 0;
    if (samples.size() + missing + count > samples.capacity()) return false;
    if (missing) {
        samples.resize(samples.size() + missing);
        gap = missing;
        gap_end = samples.size();
    }
    return true;
}

// If the computer was busy, sound may arrive late, when silence was already recorded in its place. The track
// is then longer than `due`, the length that it should have by now. So remove the extra silence.
void Recorder::Side::close_gap(std::size_t due) {
    std::size_t early = samples.size() - std::min(samples.size(), due);
    std::size_t too_long = samples.size() - gap_end < unsettled ? std::min(early, gap) : 0;
    if (!too_long) return;
    auto end = samples.begin() + std::ptrdiff_t(gap_end);
    samples.erase(end - std::ptrdiff_t(too_long), end);
    gap -= too_long;
    gap_end -= too_long;
}

void Recorder::start() {
    {
        std::lock_guard guard(lock);
        said.clear();
        heard.clear();
        beginning.reset();
        is_repeated = false;
        running = true;
    }
    started();
}

std::vector<std::uint8_t> Recorder::stop() {
    running = false;
    std::vector<std::int16_t> mine, theirs;
    {
        std::lock_guard guard(lock);
        mine.swap(said.samples);
        theirs.swap(heard.samples);
    }
    auto take = both(std::move(mine), std::move(theirs));
    if (std::ranges::all_of(take, [](std::int16_t sample) { return sample == 0; })) return {};
    return encode_wav(take);
}

// Returns how many samples each track of the recording should have by now. One track contains what the user
// says, the other one what they hear. The first call sets the beginning of the recording: the time when the
// first of the `count` new samples was recorded.
std::size_t Recorder::due_at(Time now, std::size_t count) {
    if (!beginning) beginning = now - std::chrono::microseconds(count * 1'000'000 / second);
    auto elapsed = std::chrono::duration_cast<std::chrono::microseconds>(now - *beginning).count();
    return std::size_t(std::max<std::int64_t>(elapsed, 0)) * second / 1'000'000;
}

void Recorder::add_said(std::span<const Frame> sent, Time now) {
    if (!running) return;
    std::lock_guard guard(lock);
    std::size_t due = due_at(now, frame_samples);
    if (!said.make_room(frame_samples, due)) return;
    // Only the last frame in `sent` is new. The program has held back the earlier frames until the microphone
    // opened, and has recorded silence in their place. So remove that silence first.
    std::size_t held_back = sent.size() > 1 ? (sent.size() - 1) * frame_samples : 0;
    auto& samples = said.samples;
    samples.resize(samples.size() - std::min(held_back, samples.size()));
    for (const Frame& frame : sent) std::ranges::transform(frame, std::back_inserter(samples), to_16_bit);
    if (sent.empty()) samples.resize(samples.size() + frame_samples);
    said.close_gap(due);
}

void Recorder::add_heard(std::span<const float, chunk_samples> chunk, Time now) {
    if (!running) return;
    std::lock_guard guard(lock);
    std::size_t due = due_at(now, chunk.size());
    // This function gets the blocks of sound that the loudspeaker requests. After a pause, the loudspeaker
    // may request blocks for a time that is already recorded. Leave these out, so that this time is not
    // recorded twice.
    is_repeated = heard.samples.size() > due + (is_repeated ? 0 : shortest_gap);
    if (is_repeated) return;
    if (!heard.make_room(chunk.size(), due)) return;
    // Adding the samples allocates no memory, because `start` has already reserved it.
    std::ranges::transform(chunk, std::back_inserter(heard.samples), to_16_bit);
    heard.close_gap(due);
}

std::vector<std::int16_t> Recorder::samples_from(std::size_t first) {
    std::unique_lock guard(lock);
    // What the user says and what they hear is recorded with different delays, so the last part of the
    // recording may still change. Return only the part before it.
    std::size_t length = std::max(said.samples.size(), heard.samples.size());
    std::size_t end = std::min(length - std::min(length, unsettled), first + 10 * second);
    auto part = [&](const std::vector<std::int16_t>& side) {
        auto at = [&](std::size_t sample) {
            return side.begin() + std::ptrdiff_t(std::min(sample, side.size()));
        };
        return first < end ? std::vector(at(first), at(end)) : std::vector<std::int16_t>();
    };
    auto mine = part(said.samples), theirs = part(heard.samples);
    guard.unlock();
    return both(std::move(mine), std::move(theirs));
}

}  // namespace kq
