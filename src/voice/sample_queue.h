#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace kq {

// A ring buffer of samples. All of its memory is allocated at the beginning, so adding and removing samples
// never allocates. If it is full, the oldest samples are dropped.
class SampleQueue {
  public:
    explicit SampleQueue(std::size_t capacity) : room(capacity) {}

    std::size_t size() const { return count; }
    bool empty() const { return count == 0; }

    // Adds samples. Returns how many samples were dropped because the queue was full.
    std::size_t push(std::span<const float> samples) {
        std::size_t lost = 0;
        if (samples.size() > room.size()) {
            lost = samples.size() - room.size();
            samples = samples.last(room.size());
        }
        std::size_t too_many =
            count + samples.size() > room.size() ? count + samples.size() - room.size() : 0;
        drop(too_many);
        std::size_t end = (start + count) % std::max<std::size_t>(room.size(), 1);
        std::size_t before_wrap = std::min(samples.size(), room.size() - end);
        std::ranges::copy(samples.first(before_wrap), room.begin() + std::ptrdiff_t(end));
        std::ranges::copy(samples.subspan(before_wrap), room.begin());
        count += samples.size();
        return lost + too_many;
    }

    // Copies the oldest samples and returns their number.
    std::size_t peek(std::span<float> out) const {
        std::size_t taken = std::min(out.size(), count);
        std::size_t before_wrap = std::min(taken, room.size() - start);
        std::copy_n(room.begin() + std::ptrdiff_t(start), before_wrap, out.begin());
        std::copy_n(room.begin(), taken - before_wrap, out.begin() + std::ptrdiff_t(before_wrap));
        return taken;
    }
    // Removes the oldest samples, writes them to `out` and returns their number.
    std::size_t pop(std::span<float> out) {
        std::size_t taken = peek(out);
        drop(taken);
        return taken;
    }
    // Replaces the oldest samples in place, so `pop` returns the new samples first. The number of samples in
    // the queue stays the same.
    void replace(std::span<const float> samples) {
        for (std::size_t i = 0; i < std::min(samples.size(), count); ++i)
            room[(start + i) % room.size()] = samples[i];
    }

    void drop(std::size_t samples) {
        samples = std::min(samples, count);
        if (samples) start = (start + samples) % room.size();
        count -= samples;
    }
    void clear() { drop(count); }

    void grow(std::size_t capacity) {
        if (capacity <= room.size()) return;
        std::vector<float> larger(capacity);
        std::size_t kept = pop(larger);
        room = std::move(larger);
        start = 0;
        count = kept;
    }

  private:
    std::vector<float> room;
    std::size_t start = 0;
    std::size_t count = 0;
};

}  // namespace kq
