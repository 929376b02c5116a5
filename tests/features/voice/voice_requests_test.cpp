#include <gtest/gtest.h>

#include "base/files.h"
#include "features/voice/voice_program.h"
#include "session/voice_routing.h"

namespace kq {
namespace {

struct VoiceRequests : testing::Test, VoiceProgram {
    // A setting as it stands in the file.
    Json stored(const char* key) { return read_json_file(folder.path, "audio-device-prefs.json")[key]; }
};

TEST_F(VoiceRequests, SettingsAreReadLenientlyAndSaved) {
    Json ok = {{"ok", true}}, null;
    struct Case {
        const char* channel;
        Json payload, answer;
        const char* key;
        Json value;
    };
    for (auto& [channel, payload, answer, key, value] : std::vector<Case>{
             {"set-master-volume", 57.5, null, "masterVolume", 58},
             {"set-master-volume", "33", null, "masterVolume", 33},
             {"set-master-volume", "+inf", null, "masterVolume", 100},
             {"set-master-volume", "nan", null, "masterVolume", 0},
             {"set-master-volume", true, null, "masterVolume", 100},
             {"set-microphone-volume", 301, null, "microphoneVolume", 300},
             {"set-playback-boost", 50, null, "playbackBoost", 100},
             {"set-noise-suppression-strength", 0.4, ok, "rnnoise", false},
             {"set-noise-suppression-strength", 0.5, ok, "noiseSuppressionStrength", 1},
             {"set-rnnoise", true, ok, "noiseSuppressionStrength", 70},
             {"set-rnnoise", "true", ok, "rnnoise", false},
             {"set-auto-gain", true, ok, "autoGain", true},
             {"set-echo-cancellation", true, ok, "echoCancellation", true},
             {"set-voice-activation-mode", "hybrid", ok, "voiceActivationMode", "hybrid"},
             {"set-voice-activation-mode", {{"mode", "automatic"}}, ok, "voiceActivationMode", "automatic"},
             {"set-voice-activation-mode", "Hybrid", ok, "voiceActivationMode", "volume-gate"},
             {"set-voice-activation",
              {{"enabled", false}, {"threshold", "0.25"}},
              null,
              "activationThreshold",
              77.0},
             {"set-voice-activation", {{"pushToTalk", true}}, null, "voiceActivation", true},
             {"set-voice-activation", {{"threshold", true}}, null, "pushToTalk", true},
             {"set-audio-backends",
              {{"captureBackend", "other"}, {"playbackBackend", 5}},
              null,
              "captureBackend",
              "other"},
             {"apply-startup-preferences",
              {{"masterVolume", 150}, {"unknown", 1}},
              null,
              "masterVolume",
              100},
             {"apply-startup-preferences",
              {{"masterVolume", 50.5}, {"autoGain", false}},
              null,
              "autoGain",
              true},
             {"apply-startup-preferences", {{"rnnoise", true}}, null, "noiseSuppressionStrength", 70},
         }) {
        EXPECT_EQ(ask(channel, payload), answer) << channel << payload;
        EXPECT_EQ(stored(key), value) << channel << payload;
    }
    EXPECT_EQ(ask("apply-audio-settings", {{"masterVolume", 20}}), ask("get-persisted-audio-preferences"));
    EXPECT_EQ(stored("masterVolume"), 20);
}

TEST_F(VoiceRequests, ListsAndChoosesDevices) {
    Json devices = ask("get-devices");
    EXPECT_EQ(devices["inputs"], Json::array({{{"id", "ma-mic"},
                                               {"name", "mic"},
                                               {"driver", "wasapi"},
                                               {"isDefault", true},
                                               {"inputDefault", true}}}));
    EXPECT_EQ(devices["outputs"][0]["outputDefault"], true);

    audio.plug({{"mic", "headset"}, {"speaker"}, "mic", "speaker"});
    EXPECT_EQ(ask("set-input-device", "ma-headset")["inputDeviceId"], "ma-headset");
    EXPECT_EQ(stored("inputDeviceName"), "headset");
    ask("start-mic-level-test");
    EXPECT_TRUE(wait_until([&] { return audio.open_inputs() == std::vector<std::string>{"headset"}; }));
    speak(audio, tone(0.1, 0.5f));
    EXPECT_GT(next_event("voice:on-mic-level")["level"].get<double>(), 50);
    ask("start-mic-level-test", {{"inputDeviceId", "ma-mic"}});
    EXPECT_TRUE(wait_until([&] { return audio.open_inputs() == std::vector<std::string>{"mic"}; }));
    ask("start-mic-level-test", nullptr, "settings");
    ask("stop-mic-level-test");
    speak(audio, tone(0.1, 0.5f));
    EXPECT_GT(next_event("voice:on-mic-level")["level"].get<double>(), 50) << "the other window still looks";
    ask("stop-mic-level-test", nullptr, "settings");
    EXPECT_TRUE(wait_until([&] { return audio.open_inputs().empty(); }));
    EXPECT_EQ(ask("set-input-device", 5)["inputDeviceId"], "default");
}

TEST_F(VoiceRequests, ARecordingIsAnsweredAsAFile) {
    EXPECT_EQ(ask("stop-recording"), Json({{"empty", true}}));
    EXPECT_EQ(ask("start-recording"), Json({{"recording", true}}));
    EXPECT_EQ(ask("is-recording"), Json({{"recording", true}}));
    open_tab("tab");
    sync_voice_routing(registry);
    ASSERT_TRUE(wait_until([&] { return !audio.open_inputs().empty(); }));
    speak(audio, tone(0.1, 0.5f));
    ASSERT_TRUE(wait_until([&] { return voice.engine.is_transmitting(); }));
    Json answer = ask("stop-recording");
    EXPECT_EQ(answer["empty"], false);
    ASSERT_TRUE(answer["data"].is_binary());
    EXPECT_EQ(answer["data"].get_binary()[0], 'R');
    EXPECT_EQ(ask("play-local-sound"), "error: Sounddatei nicht gefunden");
}

TEST_F(VoiceRequests, PositionsAreRememberedOnDisk) {
    open_tab("tab");
    Json clients = {{{"clientId", 7}, {"nickname", "Ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}};
    EXPECT_EQ(ask("set-spatial-state", {{"enabled", true}, {"clients", clients}})["connection"], "tab");
    EXPECT_EQ(next_event("voice:on-spatial-changed")["clients"], clients);
    EXPECT_EQ(ask("get-spatial-state")["clients"], clients);
    EXPECT_EQ(read_json_file(folder.path, "spatial-3d.json"),
              Json({{"enabled", true}, {"placements", {{{"nickname", "ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}}}}));
}

}  // namespace
}  // namespace kq
