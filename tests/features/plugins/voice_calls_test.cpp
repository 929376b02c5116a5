/*
 * Makes voice calls directly through the voice_calls table in the name of a bare RunningPlugin,
 * and checks what the voice program then does with volumes, whisper targets and sounds. Each call
 * runs the runtime for one second, so its effects are in place when the test looks. Several tests
 * check the same rule: what a plugin has changed lasts until plugin->scope ends, and a call after
 * that has no effect.
 */
#include "features/plugins/voice_calls.h"

#include "features/plugins/paths.h"
#include "features/voice/voice_program.h"
#include "voice/wav.h"

namespace kq {
namespace {

struct PluginVoiceTest : testing::Test, VoiceProgram {
    PluginVoiceTest() {
        plugin->files.folder = folder.path / "demo";
        // Samples of 8192 are a quarter of the 16-bit range, so they are heard as 0.25, above the
        // 0.2 that is_heard asks for below. The sound has to be long, since every call lets a
        // second pass.
        auto beep = encode_wav(std::vector<std::int16_t>(30 * 48'000, 8192));
        fs::create_directory(plugin->files.folder);
        // The second file lies beside the plugin's folder, so a test can try to reach it with
        // "../".
        for (auto place : {"demo/beep.wav", "secret.wav"})
            EXPECT_TRUE(write_file(folder.path / place, std::string(beep.begin(), beep.end())));
    }

    // Makes a plugin call. Returns the answer as JSON text, or the text of the error.
    std::string call(std::string op, Json arguments = Json::object()) {
        // This text remains if the call does not finish within the second that the runtime gets.
        std::string answer = "none";
        runtime.spawn([&]() -> Task<> {
            auto result = co_await voice_calls.at("voice." + op)(voice, {plugin, arguments});
            answer = result ? json_text(*result) : result.error().text;
            co_return Result<>();
        });
        runtime.run_for(seconds(1));
        return answer;
    }
    double volume_of(std::uint16_t client) { return *voice.audio_of("tab", client).volume; }

    std::shared_ptr<RunningPlugin> plugin = std::make_shared<RunningPlugin>();
};

TEST_F(PluginVoiceTest, APluginMakesPeopleLouderAndSilentUntilItEnds) {
    EXPECT_EQ(call("setClientVolume", {{"clientId", 7}, {"volume", 1}}), "Nicht mit einem Server verbunden");
    auto tab = open_tab("tab");
    add_client(*tab, 7, "bob");
    ask("set-client-local-audio", {{"uniqueId", "bob"}, {"volume", 50}});
    // Client ids have 16 bits, so 65536 is just too large. 0 is no valid id either.
    for (Json id : {Json(0), Json(65536), Json(-1), Json(4.5), Json("u-x"), Json()})
        EXPECT_EQ(call("setClientVolume", {{"clientId", id}, {"volume", 1}}), "Ungültige Client-ID") << id;
    EXPECT_EQ(call("setClientVolume", {{"clientId", 7}, {"volume", "0.5"}}), "Ungültige Lautstärke");
    // The plugin's volume is a factor on the 50 that the user has set: 0.5 gives 25, 3 gives 150,
    // and -2 counts as 0.
    for (auto [volume, heard] : {std::pair(0.5, 25), {-2, 0}, {3, 150}}) {
        EXPECT_EQ(call("setClientVolume", {{"clientId", " u-7 "}, {"volume", volume}}), "null");
        EXPECT_EQ(volume_of(7), heard);
    }
    EXPECT_EQ(call("setClientMuted", {{"clientId", "7"}, {"muted", true}}), "null");
    EXPECT_EQ(voice.audio_of("tab", 7).muted, true);
    EXPECT_EQ(volume_of(7), 150);
    add_client(*open_tab("other"), 3, "bob");
    EXPECT_EQ(voice.audio_of("other", 3).volume, 50) << "on another server Bob's volume is as before";
    EXPECT_EQ(voice.audio_of("other", 3).muted, false);

    // The plugin's change belongs to a client id together with its person. So neither eve with id
    // 7 nor bob with id 8 gets it, but bob with id 7 has it again.
    tab->session.clients.clear();
    add_client(*tab, 7, "eve");
    EXPECT_EQ(volume_of(7), 100) << "this client id belongs to somebody else now";
    add_client(*tab, 8, "bob");
    EXPECT_EQ(volume_of(8), 50) << "Bob comes back with the volume that he had";
    EXPECT_EQ(voice.audio_of("tab", 8).muted, false);
    tab->session.clients.clear();
    add_client(*tab, 7, "bob");
    EXPECT_EQ(volume_of(7), 150);
    plugin->scope.end();
    EXPECT_EQ(volume_of(7), 50);
}

TEST_F(PluginVoiceTest, AWhisperKeepsItsTargetUntilItsKeyIsReleased) {
    auto tab = open_tab("tab");
    add_client(*tab, 5, "ann");
    // Only 5 and 9 remain of this list. The text, the repeated 5, the zero, the negative number
    // and the fraction are dropped without an error.
    Json people{5, "6", 5, 0, -1, 7.5, 9};
    EXPECT_EQ(call("setWhisperTargets", {{"clientIds", people}}), "null");
    const Json both{{"channelIds", Json::array()}, {"clientIds", {5, 9}}, {"connectionId", "tab"}};
    EXPECT_EQ(ask("get-state")["whisperTarget"], both);
    ask("set-whisper-held", true);
    // The call succeeds at once, but the target goes away only when the key is released.
    EXPECT_EQ(call("clearWhisper"), "null");
    EXPECT_EQ(ask("get-state")["whisperHeld"], true) << "else everybody would hear the rest";
    EXPECT_EQ(ask("get-state")["whisperTarget"], both);
    ask("set-whisper-held", false);
    EXPECT_EQ(ask("get-state")["whisperTarget"], nullptr);

    call("setWhisperTargets", {{"clientIds", {5}}});
    plugin->scope.end();
    EXPECT_EQ(ask("get-state")["whisperTarget"], nullptr);
    // A late call must not set a target, because the end of the plugin, which would clear it, is
    // already over.
    call("setWhisperTargets", {{"clientIds", {5}}});
    EXPECT_EQ(ask("get-state")["whisperTarget"], nullptr);
}

TEST_F(PluginVoiceTest, ClientIdsOfAPluginMeanTheActiveServer) {
    // The id 5 means eve on the server that gets the user's voice, and bob on the server that is
    // active later.
    add_client(*open_tab("heard"), 5, "eve");
    ask("set-muted", false);
    add_client(*open_tab("seen"), 5, "bob");
    registry.active = "seen";
    EXPECT_EQ(registry.transmit, "heard");
    call("setWhisperTargets", {{"clientIds", {5}}});
    ask("set-whisper-held", true);
    // The target is bob on "seen", but the voice goes to "heard". So the whisper reaches nobody,
    // instead of reaching eve by mistake.
    EXPECT_EQ(ask("get-state")["whisperReaches"]["clientIds"], Json::array());
}

TEST_F(PluginVoiceTest, OfManyWhispersAtOnceTheLastOneHolds) {
    emitted.clear();
    // All 500 calls are spawned before the runtime runs again. Fewer than ten events for them show
    // that changes close together are reported as one.
    for (int person = 1; person <= 500; ++person)
        runtime.spawn([this, person]() -> Task<> {
            CO_TRY(co_await voice_calls.at("voice.setWhisperTargets")(voice,
                                                                      {plugin, {{"clientIds", {person}}}}));
            co_return Result<>();
        });
    runtime.run_for(seconds(1));
    EXPECT_EQ(ask("get-state")["whisperTarget"]["clientIds"], Json({500}));
    EXPECT_LT(events_named("voice:on-state-changed").size(), 10);
}

TEST_F(PluginVoiceTest, ItsSoundsEndWithIt) {
    ASSERT_TRUE(wait_until([&] { return !audio.open_outputs().empty(); }));
    auto is_heard = [&] { return audio.hear(480)[100] > 0.2f; };
    // "../secret" would lead to an existing file, but the answer is the same as for an unknown
    // name.
    for (auto name : {" ", "nothing", "../secret"})
        EXPECT_EQ(call("playSound", {{"file", name}}), "Sound not found: " + std::string(name));
    EXPECT_EQ(call("playTransmitSound", {{"filePath", "no.wav"}}),
              "Datei fehlt: " + path_for_plugin(plugin->files.folder / "no.wav"));
    EXPECT_THAT(call("playTransmitSound", {{"filePath", "../secret.wav"}}), testing::StartsWith("EACCES"));
    EXPECT_FALSE(is_heard());

    EXPECT_EQ(call("playTransmitSound", {{"filePath", "beep.wav"}}), R"({"ok":true})");
    EXPECT_TRUE(is_heard());
    EXPECT_EQ(call("stopTransmitSound"), R"({"ok":true})");
    EXPECT_FALSE(is_heard());
    // With hearLocal set to false the call succeeds, but the user's own output stays silent.
    EXPECT_EQ(call("playTransmitSound", {{"filePath", "beep.wav"}, {"hearLocal", false}}), R"({"ok":true})");
    EXPECT_FALSE(is_heard());

    EXPECT_EQ(call("playSound", {{"file", "beep"}}), "null");
    // This call leaves the beep from playSound playing. It falls silent when the scope ends.
    EXPECT_EQ(call("stopSound"), "null");
    EXPECT_TRUE(is_heard());
    plugin->scope.end();
    EXPECT_FALSE(is_heard());
    call("playSound", {{"file", "beep"}});
    EXPECT_FALSE(is_heard());
}

}  // namespace
}  // namespace kq
