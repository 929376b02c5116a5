/*
 * Checks how the voice settings are written as JSON, read back strictly, and loaded from a folder
 * whose file may be damaged. Parsing gives no result as soon as one known value is wrong, while
 * loading always has to give usable settings. The last test covers the conversion of thresholds to
 * the scale from 0 to 100.
 */
#include "voice/voice_settings.h"

#include <gmock/gmock.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(VoiceSettings, TheFileKeepsItsFormAndItsValues) {
    std::string text = voice_settings_text({});
    EXPECT_TRUE(
        text.starts_with("{\n  \"inputDeviceId\": \"default\",\n  \"outputDeviceId\": \"default\",\n"));
    EXPECT_TRUE(text.ends_with("\"voiceActivationMode\": \"volume-gate\"\n}"));
    EXPECT_NE(text.find("\"activationThreshold\": 50.0,\n"), text.npos);

    VoiceSettings settings{.input_device_id = "ma-Größe \"1\"",
                           .master_volume = 7,
                           .activation_threshold = 37.3f,
                           .auto_gain = true};
    // The float nearest to 37.3 is slightly smaller, and printing it as a double would give
    // 37.29999... The text must contain the short form.
    EXPECT_NE(voice_settings_text(settings).find("37.3,"), text.npos);
    // The device name contains quotation marks and letters outside ASCII, so this also checks that
    // they are escaped and read back correctly.
    EXPECT_EQ(parse_voice_settings(voice_settings_text(settings)), settings);
}

TEST(VoiceSettings, OneWrongValueSpoilsTheFile) {
    EXPECT_EQ(parse_voice_settings("{} \n"), VoiceSettings());
    // A volume above 100 is kept as it is. Unknown keys are ignored, even if their own content has
    // duplicate keys.
    EXPECT_EQ(parse_voice_settings(R"({"masterVolume": 500, "unknown": {"a": 1, "a": 2}})")->master_volume,
              500u);
    // An array gives the values by position, and the second one is the output device. It may end
    // early.
    EXPECT_EQ(parse_voice_settings(R"(["a", "b"])")->output_device_id, "b");
    EXPECT_EQ(parse_voice_settings(R"({"activationThreshold": 40})")->activation_threshold, 40);
    // Whole-number settings accept neither a fraction nor a sign, and 4294967296 is one more than
    // 32 bits can hold. A known key may not appear twice, and neither a byte order mark nor text
    // after the JSON is accepted.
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
        EXPECT_FALSE(parse_voice_settings(text)) << text;
}

TEST(VoiceSettings, ADamagedFileIsKeptAsideAndOpensNoMicrophone) {
    TemporaryFolder folder;
    const fs::path file = folder.path / "audio-device-prefs.json";
    auto threshold = [&](const char* text) {
        // The temporary stream closes the file at the end of this statement, so the load below
        // sees the whole new text.
        std::ofstream(file) << text;
        return load_voice_settings(folder.path).activation_threshold;
    };
    EXPECT_EQ(threshold("{\"activationThreshold\": 60}"), 60);
    EXPECT_EQ(threshold("{\"activationThreshold\": 60"), 50);
    // This is valid JSON, but the number is too large for a float, so the default of 50 applies.
    EXPECT_EQ(threshold("{\"activationThreshold\": 1e300}"), 50);

    // The settings file is damaged, and the user may have chosen push-to-talk in it. So the program turns
    // push-to-talk on: the microphone stays closed until the user presses a key.
    std::ofstream(file) << "{\"pushToTalk\": true, ";
    // The second start must not fall back to an open microphone just because the first one has
    // already dealt with the damaged file.
    for (int start = 0; start < 2; ++start)
        EXPECT_TRUE(load_voice_settings(folder.path).push_to_talk) << start;
    // The damaged files written above may have left copies too, so the test joins all of them and
    // looks for the last text.
    std::string kept;
    for (auto& each : fs::directory_iterator(folder.path))
        if (each.path().string().contains(".damaged-")) kept += read_file(each.path()).value();
    EXPECT_THAT(kept, testing::HasSubstr("{\"pushToTalk\": true, "));
}

TEST(VoiceSettings, ThresholdsBelowOneAreAmplitudes) {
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
