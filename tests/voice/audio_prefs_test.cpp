/*
 * Checks how the audio settings are written as text and read back, and how an activation threshold
 * is brought to a level from 0 to 100. The first two tests use `audio_prefs_text` and
 * `parse_audio_prefs`, the third calls `normal_threshold` alone.
 */
#include "voice/audio_prefs.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(AudioPrefs, TheFileKeepsItsFormAndItsValues) {
    std::string text = audio_prefs_text({});
    EXPECT_TRUE(
        text.starts_with("{\n  \"inputDeviceId\": \"default\",\n  \"outputDeviceId\": \"default\",\n"));
    EXPECT_TRUE(text.ends_with("\"voiceActivationMode\": \"volume-gate\"\n}"));
    EXPECT_NE(text.find("\"activationThreshold\": 50.0,\n"), text.npos);

    AudioPrefs prefs{.input_device_id = "ma-Größe \"1\"",
                     .master_volume = 7,
                     .activation_threshold = 37.3f,
                     .auto_gain = true};
    // A float holds 37.3 as about 37.2999992. The comma in the searched text makes sure that the
    // short form is written, not the long digits of that value.
    EXPECT_NE(audio_prefs_text(prefs).find("37.3,"), text.npos);
    EXPECT_EQ(parse_audio_prefs(audio_prefs_text(prefs)), prefs);
}

TEST(AudioPrefs, OneWrongValueSpoilsTheFile) {
    EXPECT_EQ(parse_audio_prefs("{} \n"), AudioPrefs());
    EXPECT_EQ(parse_audio_prefs(R"({"masterVolume": 500, "unknown": {"a": 1, "a": 2}})")->master_volume,
              500u);
    EXPECT_EQ(parse_audio_prefs(R"(["a", "b"])")->output_device_id, "b");
    EXPECT_EQ(parse_audio_prefs(R"({"activationThreshold": 40})")->activation_threshold, 40);
    // None of these may yield settings, not even defaults. 4294967296 is one more than 32 bits can
    // hold. A repeated known key is refused, while the repeated "a" inside an unknown value above
    // does no harm.
    for (const char* text : {
             "",
             "null",
             "{} x",
             "\xEF\xBB\xBF{}",
             R"({"masterVolume": 50.0})",
             R"({"masterVolume": -1})",
             R"({"masterVolume": 4294967296})",
             R"({"masterVolume": 1, "masterVolume": 2})",
             R"({"voiceActivation": null})",
             R"({"inputDeviceId": 5})",
             "[1]",
             R"(["","","","","","",1,1,1,true,true,1,true,1,true,true,"",""])",
         })
        EXPECT_FALSE(parse_audio_prefs(text)) << text;
}

TEST(AudioPrefs, ThresholdsBelowOneAreAmplitudes) {
    // Exactly 1 already counts as a level and stays 1, while 0.5 is an amplitude and becomes 88.
    // Levels outside the range go to its nearest end, but infinity gives 50, the default.
    for (auto [given, level] :
         std::vector<std::pair<float, float>>{{0.5f, 88},
                                              {0.1f, 62},
                                              {0.01f, 23},
                                              {0.001f, 0},
                                              {0, 0},
                                              {1, 1},
                                              {37.5f, 37.5f},
                                              {-3, 0},
                                              {150, 100},
                                              {std::numeric_limits<float>::infinity(), 50}})
        EXPECT_EQ(normal_threshold(given), level) << given;
}

}  // namespace
}  // namespace kq
