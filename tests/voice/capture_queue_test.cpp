#include "voice/capture_queue.h"

#include <gtest/gtest.h>

#include "voice/sound.h"

namespace kq {
namespace {

constexpr float never = std::numeric_limits<float>::infinity();

struct CaptureQueueTest : testing::Test {
    // Delivers sound in blocks of 20 ms and reads each block at once. Returns the length of the sound that
    // was read, in ms.
    std::size_t deliver(double seconds, float amplitude, float of_interest) {
        std::size_t samples = 0;
        for (int i = 0; i < int(seconds * 50); ++i) {
            queue.push(tone(0.02, amplitude), {}, of_interest);
            queue.take(sound, {});
            samples += sound.samples.size();
        }
        return samples / 48;
    }
    CaptureQueue queue;
    CaptureQueue::Sound sound;
};

TEST_F(CaptureQueueTest, RestsInSilenceAndKeepsTheBeginningOfTheNextWord) {
    EXPECT_EQ(deliver(5, 0.01f, 0), 5000u);
    EXPECT_FALSE(sound.after_gap);
    EXPECT_EQ(deliver(5, 0.01f, 0.1f), 2000u);
    EXPECT_EQ(deliver(0.02, 0.5f, 0.1f), 100u);
    EXPECT_TRUE(sound.after_gap);
    EXPECT_EQ(deliver(1, 0.01f, 0.1f), 1000u);
    EXPECT_FALSE(sound.after_gap);
    EXPECT_EQ(queue.take_lost(), 0u);
}

TEST_F(CaptureQueueTest, LargePortionsAfterALongSilenceDoNotDelayTheNextWord) {
    deliver(4, 0.01f, 0.1f);
    EXPECT_TRUE(queue.push(tone(0.02, 0.01f), {}, 0.1f));
    deliver(2, 0.01f, 0.1f);
    EXPECT_FALSE(queue.push(tone(0.06, 0.01f), {}, 0.1f));
    EXPECT_TRUE(queue.push(tone(0.06, 0.5f), {}, 0.1f));
    queue.take(sound, {});
    EXPECT_EQ(sound.samples.size() / 48, 100u);
}

TEST_F(CaptureQueueTest, GivesNothingFromBeforeAKeyOrTheEndOfAMute) {
    struct Case {
        const char* what;
        float amplitude, before, after;
    };
    for (auto [what, amplitude, before, after] :
         {Case{"push-to-talk", 0.5f, never, 0}, Case{"unmuted", 0.5f, never, 0.1f},
          Case{"whisper key", 0.01f, 0.1f, 0}}) {
        deliver(3, amplitude, before);
        EXPECT_EQ(deliver(0.02, 0.5f, after), 20u) << what;
    }
}

TEST_F(CaptureQueueTest, GivesNothingFromBeforeTheMicrophoneWasClosed) {
    deliver(3, 0.01f, 0.1f);
    queue.clear();
    EXPECT_EQ(deliver(0.02, 0.5f, 0.1f), 20u);
    EXPECT_TRUE(sound.after_gap);
}

TEST_F(CaptureQueueTest, MixesChannelsAndCountsWhatNobodyFetched) {
    // Each case has the loudness of every channel of a device, and the loudness of the mixed sound. Audio
    // interfaces often have channels without a microphone. These contain only noise, and must not make the
    // speaker softer.
    constexpr float hiss = 0.001f;
    for (auto& [channels, mixed] : std::vector<std::pair<std::vector<float>, float>>{
             {{0.5f}, 0.5f},
             {{0.5f, 0.25f}, 0.375f},
             {{hiss, 0.5f}, 0.5f},
             {{hiss, hiss, 0.5f, hiss, hiss, hiss, hiss, hiss}, 0.5f}}) {
        std::vector<float> samples;
        for (int i = 0; i < 50'000; ++i) samples.insert(samples.end(), channels.begin(), channels.end());
        queue.clear();
        queue.push(samples, {44100, std::uint32_t(channels.size())}, 0);
        queue.take(sound, {});
        EXPECT_EQ(sound.rate, 44100u);
        EXPECT_EQ(sound.samples, std::vector<float>(48'000, mixed)) << channels.size() << " channels";
        EXPECT_EQ(queue.take_lost(), 2000u);
    }
}

TEST_F(CaptureQueueTest, ALoudMomentOfAnotherChannelSilencesNobody) {
    auto speak = [&](float voice, float other) {
        std::vector<float> samples;
        for (int i = 0; i < 4'800; ++i) samples.insert(samples.end(), {voice, other});
        queue.push(samples, {48000, 2}, 0);
        queue.take(sound, {});
        return sound.samples.back();
    };
    speak(0, 1);  // a loud click on the other channel, as when a cable is plugged in
    float heard = 0;
    for (int tenths = 0; tenths < 20; ++tenths) heard = speak(0.05f, 0.0001f);
    EXPECT_NEAR(heard, 0.025f, 0.001f);
    for (int tenths = 0; tenths < 100; ++tenths) heard = speak(0.05f, 0.0001f);
    EXPECT_NEAR(heard, 0.05f, 0.001f);
}

}  // namespace
}  // namespace kq
