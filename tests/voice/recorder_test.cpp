#include "voice/recorder.h"

#include <gtest/gtest.h>

#include "voice/unheard_sound.h"
#include "voice/wav.h"

namespace kq {
namespace {

using std::chrono::milliseconds;

struct Span {
    int from = 0, until = 0;  // in ms
    bool contains(int ms) const { return ms >= from && ms < until; }
};
struct Day {
    const char* what;
    Span microphone_away, loudspeaker_away;
    Span busy;  // the microphone delivers the sound of this period late: all at once, after the period
    // During this period the loudspeaker requests no sound. At the end it requests the sound of the whole
    // period. By then the recorder has already recorded the period without the loudspeaker's sound. The
    // recorder must not add the same period to the recording again.
    Span asks_late;
};

// The user and another person say a word at the same time. The user is a little softer.
constexpr int words[] = {1000, 10'000, 13'000}, length = 14'000, word_ms = 100;
constexpr float said_level = 0.2f, heard_level = 0.3f;

class Take {
  public:
    explicit Take(const Day& day) {
        recorder.start();
        std::vector<Frame> late;
        for (int ms = 0; ms < length; ms += 10) {
            auto level = [&](int at, float loud) {
                bool speaks = std::ranges::any_of(
                    words, [&](int word) { return Span{word, word + word_ms}.contains(at); });
                return speaks ? loud : 0;
            };
            Recorder::Time now{milliseconds(ms + 10)};
            if (!day.loudspeaker_away.contains(ms)) {
                std::array<float, chunk_samples> chunk;
                chunk.fill(level(ms, heard_level));
                recorder.add_heard(chunk, now);
                if (ms > 0 && ms == day.asks_late.until)
                    for (int late_ms = day.asks_late.from; late_ms < ms; late_ms += 10)
                        recorder.add_heard(std::array<float, chunk_samples>(), now);
            }
            if (ms % 20 == 10 && !day.microphone_away.contains(ms)) {
                late.emplace_back().fill(level(ms - 10, said_level));
                if (!day.busy.contains(ms))
                    for (auto& frame : std::exchange(late, {})) recorder.add_said({&frame, 1}, now);
            }
            if (ms % 3000 == 0)
                for (auto more = recorder.samples_from(written.size()); !more.empty();
                     more = recorder.samples_from(written.size()))
                    written.insert(written.end(), more.begin(), more.end());
        }
        auto file = recorder.stop();
        whole = read_wav({reinterpret_cast<const char*>(file.data()), file.size()}).value();
    }

    // Returns the times in ms at which sound of this loudness begins.
    std::vector<int> starts(float level) const {
        std::vector<int> found;
        bool was = false;
        for (std::size_t i = 0; i < whole.size(); i += 48) {
            bool is = std::abs(whole[i] - level) < 0.01f;
            if (is && !was) found.push_back(int(i / 48));
            was = is;
        }
        return found;
    }

    std::vector<float> whole;
    std::vector<std::int16_t> written;  // the recording, read piece by piece while it grew

  private:
    Recorder recorder;
};

TEST(Recorder, KeepsBothSidesInStep) {
    for (const Day& day : {
             Day{"a calm day"},
             Day{"the microphone was away", {3000, 8000}},
             Day{"twice, and not long", {3000, 3500}, {5000, 5400}},
             Day{"the loudspeaker was changed", {}, {6000, 9000}},
             Day{"the sound server was gone", {3000, 8000}, {3000, 8500}},
             Day{"the computer was busy", {}, {}, {4000, 4900}},
             Day{"the sound server was busy", {}, {}, {}, {4000, 4900}},
             Day{"both", {6000, 9000}, {}, {9000, 9900}},
         }) {
        Take take(day);
        EXPECT_NEAR(double(take.whole.size()) / 48, length, 100) << day.what;
        auto together = take.starts(said_level + heard_level);
        ASSERT_EQ(together.size(), std::size(words)) << day.what;
        for (std::size_t i = 0; i < together.size(); ++i) EXPECT_NEAR(together[i], words[i], 100) << day.what;

        // During a recording, the program regularly saves the sound so far, in case it crashes. The saved
        // part must be identical to the beginning of the finished recording.
        ASSERT_GT(take.written.size(), 7 * 48'000u) << day.what;
        auto same = std::ranges::mismatch(take.written, take.whole, [](std::int16_t now, float then) {
                        return std::abs(now / 32768.0f - then) < 1e-4f;
                    }).in1;
        EXPECT_EQ(same, take.written.end()) << day.what << " at " << (same - take.written.begin()) / 48;
    }
}

TEST(UnheardSound, WhatNoLoudspeakerAsksForIsRecordedAllTheSame) {
    UnheardSound unheard;
    int chunks = 0;
    auto live = [&](Span time, bool records, bool has_loudspeaker) {
        for (int ms = time.from; ms < time.until; ms += 20) {
            Recorder::Time now{std::chrono::hours(1) + milliseconds(ms)};
            if (has_loudspeaker) unheard.loudspeaker_asks(now);
            chunks += unheard.take(records, now);
        }
        return std::exchange(chunks, 0);
    };
    EXPECT_EQ(live({0, 5000}, false, false), 0);
    EXPECT_EQ(live({5000, 5200}, true, false), 0) << "it may only just be waking up";
    EXPECT_EQ(live({5200, 8000}, true, true), 0);
    EXPECT_EQ(live({8000, 8200}, true, false), 0) << "it is only late";
    EXPECT_EQ(live({8200, 9000}, true, true), 0);
    EXPECT_NEAR(live({9000, 19'000}, true, false), 1000, 3);
    EXPECT_EQ(live({19'000, 20'000}, true, true), 0);
    EXPECT_EQ(live({21'000, 21'200}, true, false), 0) << "the whole program was held up";
    EXPECT_EQ(live({21'200, 30'000}, false, false), 0);
}

}  // namespace
}  // namespace kq
