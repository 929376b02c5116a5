/*
 * Runs the voice engine against the simulated sound devices of an EngineRoom. A test waits until
 * the engine has opened the device it needs, gives the microphone sound with speak and requests
 * loudspeaker sound with hear. It then takes frames and notifications from the room's queues with
 * next, or polls with wait_until where the engine reacts in its own time. Sound passes through the
 * loudspeaker only as far as a test requests it, so the number of samples passed to hear decides
 * how far playback gets.
 */
#include "voice/voice_engine.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "voice/engine_room.h"
#include "voice/wav.h"

namespace kq {
namespace {

// Every sample has the same value, so a test can recognise the sound by a single sample: an
// amplitude of 0.25 is stored as 8191 and read back as almost exactly 0.25. The file name is
// fixed, so a second call with the same folder replaces the first file.
std::filesystem::path wav_file(const TemporaryFolder& folder, float amplitude, double seconds) {
    std::vector<std::int16_t> samples(std::size_t(seconds * 48000), std::int16_t(amplitude * 32767));
    auto bytes = encode_wav(samples);
    // The stream is a temporary object. It closes the file at the end of this statement, so the
    // file is complete when the caller gets its path.
    std::ofstream(folder.path / "sound.wav")
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
    return folder.path / "sound.wav";
}

TEST(VoiceEngine, CarriesSpeechFromOneUserToAnother) {
    EngineRoom ada, bob;
    ada.engine->apply_routing({.transmit = "tab", .any_connected = true});
    ASSERT_TRUE(
        wait_until([&] { return !ada.audio.open_inputs().empty() && !bob.audio.open_outputs().empty(); }));

    // Speaking runs in its own thread so that the loop below can pass frames on to Bob while Ada
    // is still talking.
    std::thread speaking([&] { ada.speak(babble(1)); });
    std::uint16_t sequence = 0;
    for (int i = 0; i < 30; ++i) {
        auto frame = ada.next(ada.uplink);
        ASSERT_TRUE(frame);
        EXPECT_EQ(frame->connection_id, "tab");
        // The members are initialised in order, so starts_spurt already sees the increased
        // sequence. The frames with the numbers 0 to 4 are therefore marked as the start of the
        // spurt, and number 5 is the first without the mark.
        bob.engine->receive("tab", {.client_id = 3,
                                    .sequence = sequence++,
                                    .starts_spurt = sequence < 6,
                                    .payload = frame->payload});
    }
    // A notification about the user's own voice has no connection_id. One about another person
    // names the connection and the client.
    auto own = ada.next(ada.talk), others = bob.next(bob.talk);
    ASSERT_TRUE(own && others);
    EXPECT_TRUE(own->talking && !own->connection_id);
    EXPECT_TRUE(others->talking && others->connection_id == "tab" && others->client_id == 3);
    EXPECT_EQ(bob.engine->talking_clients("tab"), std::set<std::uint16_t>{3});
    EXPECT_GT(loudness(bob.audio.hear(9600)), 0.02f);
    speaking.join();

    // Ada's microphone is closed, so her program sends no more sound. Then Bob's connection ends, and his
    // program must no longer show Ada as talking.
    ada.engine->apply_routing({.transmit = "tab", .any_connected = false});
    EXPECT_TRUE(wait_until([&] { return !ada.engine->is_transmitting(); }));
    bob.engine->remove_connection("tab");
    EXPECT_FALSE(bob.next(bob.talk)->talking);
}

TEST(VoiceEngine, AMicrophoneThatHangsTalksNoLonger) {
    EngineRoom room;
    room.engine->apply_routing({.transmit = "tab", .any_connected = true});
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_inputs().empty(); }));
    room.speak(babble(0.5));
    ASSERT_TRUE(wait_until([&] { return room.engine->is_transmitting(); }));
    // The test gives no more sound from here on, so the transmission has to end without a further
    // quiet frame that could close the gate.
    room.audio.slow = true;
    EXPECT_TRUE(wait_until([&] { return !room.engine->is_transmitting(); }));
}

TEST(VoiceEngine, AFrameLeavesAsSoonAsTheDeviceHasGivenIt) {
    EngineRoom room;
    room.engine->apply_routing({.transmit = "tab", .any_connected = true});
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_inputs().empty(); }));
    auto quiet = tone(1, 0.001f), loud = tone(1, 0.5f);
    // This first piece is not a whole frame, so the later pieces need not line up with frames
    // counted from the start of the sound.
    room.audio.speak(std::span(quiet).first(950));
    for (int i = 0; i < 50; ++i) {
        room.audio.speak(std::span(quiet).first(frame_samples));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    // Nothing follows this one loud piece. If the engine held part of it back until the next
    // delivery, no frame would arrive and the test would fail.
    room.audio.speak(std::span(loud).first(frame_samples));
    EXPECT_TRUE(room.next(room.uplink));
}

TEST(VoiceEngine, LetsTheLoudspeakersRestInSilence) {
    EngineRoom room;
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_outputs().empty(); }));
    room.audio.hear(48000);
    EXPECT_FALSE(room.audio.is_quiet);
    // With the second above, this makes three seconds of silence. The rest must begin after the
    // first second and by the end of the third.
    room.audio.hear(2 * 48000);
    EXPECT_TRUE(room.audio.is_quiet);
    EXPECT_EQ(room.audio.woken, 0);
    ASSERT_TRUE(room.engine->play_local_sound(wav_file(room.folder, 0.25f, 0.1)));
    // The test requests no sound while it waits here, so it must be the new sound that wakes the
    // device, not a request from the loudspeaker.
    EXPECT_TRUE(wait_until([&] { return room.audio.woken == 1; }));
    // Each attempt requests another 10 ms, because the first blocks may still be silent. The sound
    // lasts 100 ms, which is about ten such blocks.
    EXPECT_TRUE(wait_until([&] { return room.audio.hear(480)[100] > 0.2f; }));
    EXPECT_FALSE(room.audio.is_quiet);
}

// The sound lasts 62 s, so it can't end by itself during the test. It must still be audible from
// 59.0 to 59.1 s in both cases. From 60.1 to 60.2 s only the sound with a real stop token may
// still play. A default stop_token has no source, so nobody could ever end that sound.
TEST(VoiceEngine, OnlyASoundThatCanBeStoppedPlaysForMinutes) {
    std::stop_source stop;
    for (bool can_be_stopped : {false, true}) {
        EngineRoom room;
        ASSERT_TRUE(wait_until([&] { return !room.audio.open_outputs().empty(); }));
        ASSERT_TRUE(room.engine->play_local_sound(wav_file(room.folder, 0.25f, 62), 100, SoundTurn::beside,
                                                  can_be_stopped ? stop.get_token() : std::stop_token()));
        room.audio.hear(59 * 48000);
        EXPECT_GT(loudness(room.audio.hear(4800)), 0.2f);
        room.audio.hear(48000);
        EXPECT_EQ(loudness(room.audio.hear(4800)) > 0.2f, can_be_stopped);
    }
}

// Each way gets a new room, so no gate is still open from the way before. The microphone is almost
// silent before and after open, so a frame in the uplink can only be due to the way being tested.
TEST(VoiceEngine, TheMicrophoneAlsoOpensAfterALongSilence) {
    std::map<std::string, std::function<void(EngineRoom&)>> ways{
        {"a voice", [](auto& room) { room.speak(tone(0.1, 0.5f)); }},
        {"a whisper", [](auto& room) { room.engine->start_whisper(std::make_shared<Audience>()); }},
        {"a sound",
         [](auto& room) {
             EXPECT_TRUE(room.engine->play_transmit_sound(wav_file(room.folder, 0.25f, 1), 1, false, true));
         }},
        {"the key", [](auto& room) {
             room.engine->change_settings([](VoiceSettings& settings) { settings.push_to_talk = true; });
             room.engine->set_ptt_held(true);
         }}};
    for (auto& [name, open] : ways) {
        EngineRoom room;
        room.engine->apply_routing({.transmit = "tab", .any_connected = true});
        ASSERT_TRUE(wait_until([&] { return !room.audio.open_inputs().empty(); }));
        room.speak(tone(2.5, 0.001f));
        open(room);
        room.speak(tone(0.1, 0.001f));
        EXPECT_TRUE(room.next(room.uplink)) << name;
    }
}

TEST(VoiceEngine, RecordsBothSides) {
    EngineRoom room;
    // Without a running recording, stop returns nothing, not even a WAV header. The same holds for
    // a second stop at the end of the test.
    EXPECT_TRUE(room.engine->recorder.stop().empty());
    room.engine->recorder.start();
    ASSERT_TRUE(
        wait_until([&] { return !room.audio.open_inputs().empty() && !room.audio.open_outputs().empty(); }));
    ASSERT_TRUE(room.engine->play_local_sound(wav_file(room.folder, 0.25f, 0.1)));
    // Each turn requests 480 samples, which are 10 ms, and then sleeps 10 ms. So the loudspeaker
    // runs at about real speed, for 200 ms in total.
    for (int i = 0; i < 20; ++i) {
        room.audio.hear(480);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    room.speak(tone(0.1, 0.5f));  // nobody hears the user now, so their voice must not be in the recording
    auto take = room.engine->recorder.stop();
    // The WAV header takes 44 bytes and each of the 9600 samples from the loop takes two.
    ASSERT_GE(take.size(), 44 + 2 * 9600u);
    auto samples = read_wav({reinterpret_cast<const char*>(take.data()), take.size()}).value();
    // A busy computer delays the sound, so its position in the recording is inexact. The test only checks its
    // length.
    auto heard = std::ranges::count_if(samples, [](float sample) { return std::abs(sample - 0.25) < 0.001; });
    EXPECT_NEAR(double(heard) / 48, 100, 50);
    // The played sound alone reaches 0.25. The user's tone has an amplitude of 0.5 and would
    // exceed this limit.
    EXPECT_LT(*std::ranges::max_element(samples), 0.26);
    EXPECT_TRUE(room.engine->recorder.stop().empty());
}

TEST(VoiceEngine, RecordsTheOthersWhileTheLoudspeakerIsAway) {
    using std::chrono::milliseconds;
    EngineRoom room;
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_outputs().empty(); }));
    room.engine->recorder.start();
    ASSERT_TRUE(room.engine->play_local_sound(wav_file(room.folder, 0.25f, 3)));
    // Nobody requests sound during this time, yet the recording has to go on. The requests below
    // account for only 200 ms, so most of the 700 ms checked at the end must come from this pause.
    std::this_thread::sleep_for(milliseconds(1500));
    for (int i = 0; i < 20; ++i) {  // after a long pause, the loudspeaker requests sound again
        room.audio.hear(480);
        std::this_thread::sleep_for(milliseconds(10));
    }
    auto take = room.engine->recorder.stop();
    auto samples = read_wav({reinterpret_cast<const char*>(take.data()), take.size()}).value();
    auto heard = std::ranges::count_if(samples, [](float sample) { return sample > 0.2f; });
    EXPECT_GT(double(heard) / 48, 700) << "of 1700 ms, of which it has asked for 200";
}

// With a master volume of 0 the loudspeaker gets exact silence, while the recording must still
// contain the full 0.25. So the volume may affect only what is played, not what is recorded.
TEST(VoiceEngine, RecordsTheOthersAlsoWhereTheyAreNotPlayed) {
    EngineRoom room;
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_outputs().empty(); }));
    room.engine->change_settings([](VoiceSettings& settings) { settings.master_volume = 0; });
    room.engine->recorder.start();
    float played = 0;
    for (int i = 0; i < 30; ++i) {
        room.engine->play_video("tab", 1, std::vector<float>(960, 0.25f));
        played = std::max(played, std::ranges::max(room.audio.hear(480)));
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    EXPECT_EQ(played, 0);
    auto take = room.engine->recorder.stop();
    ASSERT_FALSE(take.empty());
    auto samples = read_wav({reinterpret_cast<const char*>(take.data()), take.size()}).value();
    EXPECT_NEAR(std::ranges::max(samples), 0.25, 0.001);
}

TEST(VoiceEngine, SendsASoundInPlaceOfTheMicrophone) {
    EngineRoom room;
    // The key is not held in this test, so the microphone itself stays closed and only the sound
    // can cause frames.
    room.engine->change_settings([](VoiceSettings& settings) { settings.push_to_talk = true; });
    room.engine->apply_routing({.transmit = "tab", .any_connected = true});
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_inputs().empty(); }));
    // Only the first 25 characters are compared, which is the fixed part of the message up to and
    // including the space after the colon.
    EXPECT_EQ(room.engine->play_transmit_sound("/nowhere.wav", 1, true, true).error().text.substr(0, 25),
              "Sounddatei nicht lesbar: ");
    ASSERT_TRUE(room.engine->play_transmit_sound(wav_file(room.folder, 0.25f, 0.06), 1, false, true));
    room.speak(tone(0.2, 0.5f));
    // The sound of 0.06 s has 2880 samples and fills three frames. The frame after them has an
    // empty payload, which marks the end of the transmission, although the microphone still
    // delivers a loud tone.
    for (int i = 0; i < 3; ++i) EXPECT_FALSE(room.next(room.uplink)->payload.empty());
    EXPECT_TRUE(room.next(room.uplink)->payload.empty());
}

TEST(VoiceEngine, ASoundEndsWhenItsCallerStopsIt) {
    EngineRoom room;
    room.engine->apply_routing({.transmit = "tab", .any_connected = true});
    ASSERT_TRUE(
        wait_until([&] { return !room.audio.open_inputs().empty() && !room.audio.open_outputs().empty(); }));
    auto file = wav_file(room.folder, 0.25f, 30);
    std::stop_source first, second;
    ASSERT_TRUE(room.engine->play_transmit_sound(file, 1, false, true, first.get_token()));
    ASSERT_TRUE(room.engine->play_transmit_sound(file, 1, true, true, second.get_token()));
    first.request_stop();  // no effect: the second sound has already replaced the first one
    room.speak(tone(0.1, 0.001f));
    EXPECT_FALSE(room.next(room.uplink)->payload.empty());
    EXPECT_GT(room.audio.hear(480)[100], 0.2f);
    second.request_stop();
    // The loudspeaker must be silent in the very next block, about 2 ms after its start. The
    // uplink below is polled instead, because frames with sound may still be waiting in the queue.
    EXPECT_LT(room.audio.hear(480)[100], 0.01f);
    room.speak(tone(0.1, 0.001f));
    EXPECT_TRUE(wait_until([&] { return room.next(room.uplink)->payload.empty(); }));
}

TEST(VoiceEngine, TellsWhatIsMissing) {
    EngineRoom room;
    ASSERT_TRUE(wait_until([&] { return !room.audio.open_outputs().empty(); }));
    // Removes the notifications from opening the devices, so that the next one belongs to the
    // reopening below.
    room.changes.clear();
    room.audio.plug({});
    room.engine->reopen_devices();
    EXPECT_TRUE(room.next(room.changes));
    EXPECT_EQ(room.engine->device_error().text, "Kein Wiedergabegerät gefunden");
}

}  // namespace
}  // namespace kq
