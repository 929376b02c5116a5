#include "voice/voice_gate.h"

#include <gtest/gtest.h>

#include "voice/sound.h"

namespace kq {
namespace {

TEST(FrameLevel, GoesFromSilenceToFullScale) {
    EXPECT_EQ(frame_level(0), 0);
    EXPECT_EQ(frame_level(std::numeric_limits<float>::quiet_NaN()), 0);
    EXPECT_EQ(frame_level(960), 100);
    EXPECT_NEAR(frame_level(960 * 0.25f), 88.44, 0.01);
}

// The gate decides for each frame whether the microphone is open. This sends it frames with the same level
// and the same probability of speech until it closes. Returns the number of frames before that, at most 100.
int frames_open(VoiceGate& gate, const VoiceSettings& settings, float level, float voice) {
    for (int frames = 0; frames < 100; ++frames)
        if (!gate.is_open(settings, level, voice, false)) return frames;
    return 100;
}

TEST(VoiceGate, OpensAndClosesInEachOfItsModes) {
    struct Case {
        const char* mode;
        float level, voice;  // level and probability of speech in the first frame
        int then_open;       // for how many silent frames the gate stays open afterwards; -1 = it never opens
    };
    for (auto& [mode, level, voice, then_open] : std::vector<Case>{
             {"volume-gate", 50, 0, 14},
             {"volume-gate", 49.9f, 1, -1},
             {"Hybrid", 50, 0, 14},  // an unknown mode works like "volume-gate"
             {"automatic", 0, 0.7f, 19},
             {"automatic", 100, 0.69f, -1},
             {"automatic", 100, std::numeric_limits<float>::quiet_NaN(), -1},
             {"hybrid", 50, 0.7f, 14},
             {"hybrid", 100, 0.1f, -1},
             {"hybrid", 49, 0.9f, -1},
         }) {
        VoiceGate gate;
        VoiceSettings settings{.voice_activation_mode = mode};
        bool opened = gate.is_open(settings, level, voice, false);
        EXPECT_EQ(opened, then_open >= 0) << mode << level << " " << voice;
        if (opened) EXPECT_EQ(frames_open(gate, settings, 0, 0), then_open) << mode;
    }
}

TEST(VoiceGate, OpensAtTheAmplitudeThatItNames) {
    for (float threshold : {10.0f, 50.0f, 90.0f})
        for (unsigned volume : {50u, 300u}) {
            VoiceSettings settings{.microphone_volume = volume, .activation_threshold = threshold};
            auto opens = [&](float share) {
                float sample = opening_amplitude(settings, false) * share * float(volume) / 100;
                return VoiceGate().is_open(settings, frame_level(960 * sample * sample), 0, false);
            };
            EXPECT_FALSE(opens(0.99f)) << threshold << " " << volume;
            EXPECT_TRUE(opens(1.01f)) << threshold << " " << volume;
        }
    for (VoiceSettings whatever_the_level : {VoiceSettings{.voice_activation = false},
                                             {.push_to_talk = true},
                                             {.activation_threshold = 0},
                                             {.voice_activation_mode = "automatic"}})
        EXPECT_EQ(opening_amplitude(whatever_the_level, true), 0);
}

TEST(VoiceGate, StaysOpenWhileAVoiceIsLikely) {
    VoiceGate gate;
    VoiceSettings settings{.voice_activation_mode = "automatic"};
    EXPECT_TRUE(gate.is_open(settings, 0, 0.8f, false));
    EXPECT_EQ(frames_open(gate, settings, 0, 0.45f), 100);
    for (int i = 0; i < 15; ++i) gate.is_open(settings, 0, 0, false);
    // this frame counts as speech, so the gate stays open for its full hold time again
    gate.is_open(settings, 0, 0.4f, false);
    EXPECT_EQ(frames_open(gate, settings, 0, 0), 19);
}

TEST(VoiceGate, FollowsTheKeyOrIsAlwaysOpen) {
    VoiceGate gate;
    EXPECT_TRUE(gate.is_open({.push_to_talk = true}, 0, 0, true));
    EXPECT_FALSE(gate.is_open({.push_to_talk = true}, 100, 1, false));
    EXPECT_TRUE(gate.is_open({.voice_activation = false}, 0, 0, false));
}

TEST(AutoGain, BringsQuietAndLoudSpeakersTogetherAndNeverClips) {
    auto after = [](float amplitude) {
        AutoGain gain;
        auto sound = tone(5, amplitude);
        for (std::size_t at = 0; at + 480 <= sound.size(); at += 480)
            gain.apply(std::span(sound).subspan(at, 480));
        for (float sample : sound) EXPECT_LE(std::abs(sample), 0.951f);
        return loudness(std::span(sound).last(4800));
    };
    EXPECT_NEAR(after(0.02f), 0.1, 0.015);
    EXPECT_NEAR(after(0.5f), 0.1, 0.015);
    // the gain control does not amplify silence
    EXPECT_NEAR(after(0.002f), 0.002 / std::numbers::sqrt2, 1e-4);
}

}  // namespace
}  // namespace kq
