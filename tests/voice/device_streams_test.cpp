/*
 * Runs `DeviceStreams` against a fake audio system with a simulated clock, and checks which
 * devices are open, how often they were opened and what the user is told. A typical test plugs in
 * a list of devices, lets time pass with `Room::live`, and then looks at the open devices, the
 * counter `opened` and `error()`. What the streams remember from earlier lists matters, so the
 * order of the steps is part of each test. The last tests check `choose_device` and `PlaybackFeed`
 * without a room.
 */
#include "voice/device_streams.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/fake_audio.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// The fields are the inputs, the outputs, the default input and the default output. The settings
// name the same devices with "ma-" in front, so "ma-mic" chooses "mic".
const AudioDevices built_in{{"mic"}, {"speaker"}, "mic", "speaker"};
const AudioDevices with_headset{{"mic", "headset mic"}, {"speaker", "headset"}, "headset mic", "headset"};

// `audio` must stay declared before `streams`, because members are constructed in this order and
// `streams` is given `audio`.
struct Room {
    FakeAudio audio;
    DeviceStreams streams{audio, [](auto, auto) { return true; }, [] {}, [](auto, auto) { return true; }};
    VoiceSettings settings;
    unsigned generation = 1;
    bool microphone_wanted = true;
    DeviceStreams::Time now = DeviceStreams::Time() + 1h;

    Room() {
        audio.follow_devices([this] { streams.devices_changed(); });
    }

    // No real time passes. Each round is one update, and then the clock moves on by 100 ms, so
    // `live(100ms)` is a single update and `live(2200ms)` makes 22. A time that is not a multiple
    // of 100 ms would be rounded up.
    void live(std::chrono::milliseconds time) {
        for (auto end = now + time; now < end; now += 100ms)
            streams.update(settings, generation, microphone_wanted, microphone_wanted, now);
    }
};

TEST(DeviceStreams, TheMicrophoneIsOpenOnlyWhileItIsNeeded) {
    Room room;
    room.audio.plug(built_in);
    room.microphone_wanted = false;
    room.live(100ms);
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("speaker"));
    EXPECT_THAT(room.audio.open_inputs(), IsEmpty());
    room.microphone_wanted = true;
    room.live(100ms);
    EXPECT_THAT(room.audio.open_inputs(), ElementsAre("mic"));
    room.microphone_wanted = false;
    room.live(100ms);
    EXPECT_THAT(room.audio.open_inputs(), IsEmpty());
    // The counter covers inputs and outputs: one opening of the speaker and one of the microphone.
    // Closing the microphone does not lower it, and the speaker must not have been opened again
    // meanwhile.
    EXPECT_EQ(room.audio.opened, 2);
}

TEST(DeviceStreams, FollowsDevicesThatVanishAndReturn) {
    Room room;
    room.live(100ms);
    EXPECT_EQ(room.streams.error().text, "Kein Mikrofon gefunden");
    room.audio.plug(built_in);
    room.live(2200ms);
    EXPECT_THAT(room.audio.open_inputs(), ElementsAre("mic"));
    EXPECT_EQ(room.streams.error().text, "");

    // No device is chosen in the settings yet, so the output follows the new default.
    room.audio.plug(with_headset);
    room.live(2200ms);
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("headset"));

    // The user has chosen a headset. They unplug it and plug it in again, and the program must use it again.
    // Later the sound server chooses another default device, and moves the program's sound to that device.
    // The program must then open the headset once more.
    room.settings.output_device_id = "ma-headset";
    room.settings.input_device_id = "ma-mic";
    room.audio.plug(built_in);
    room.live(2200ms);
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("speaker"));
    room.audio.plug(with_headset);
    room.live(2200ms);
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("headset"));
    int opened = room.audio.opened;
    room.audio.plug({with_headset.inputs, with_headset.outputs, "mic", "speaker"});
    room.live(3s);
    // Both streams start anew, the microphone as well as the headset, although the chosen devices
    // were there all the time.
    EXPECT_EQ(room.audio.opened, opened + 2);
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("headset"));
}

TEST(DeviceStreams, AMicrophoneThatReturnsHidesNoMissingLoudspeaker) {
    Room room;
    room.live(100ms);
    // The first update found neither kind of device. Now the microphone is back, and the message
    // must change to the loudspeaker that is still missing.
    room.audio.plug({{"mic"}, {}, "mic", ""});
    room.live(2200ms);
    EXPECT_EQ(room.streams.error().key, "failure.playbackMissing");
}

TEST(DeviceStreams, WhatCouldNotBeOpenedIsTriedAgain) {
    Room room;
    room.audio.plug(built_in);
    room.audio.refusal = "busy";
    // A single update, so that the refusal comes first. Afterwards neither the devices nor
    // `generation` change, so the streams must try again by themselves.
    room.live(100ms);
    room.audio.refusal = "";
    room.live(2200ms);
    EXPECT_EQ(room.streams.error().text, "");
    EXPECT_EQ(room.audio.opened, 2);
}

TEST(DeviceStreams, SaysSoWhenTheSystemKeepsTheMicrophoneSilent) {
    Room room;
    room.settings.input_device_id = "ma-mic";
    auto devices = with_headset;
    // `devices` is captured by reference, so changes made to it between the calls count too. The
    // two sets are replaced on each call: `after({}, {})` means that nothing is muted or unplugged
    // any more.
    auto after = [&](std::set<std::string> muted, std::set<std::string> unplugged) {
        devices.muted_inputs = std::move(muted);
        devices.unplugged_inputs = std::move(unplugged);
        room.audio.plug(devices);
        room.live(2200ms);
        return room.streams.error();
    };
    // The muted microphone is the default one, but the settings choose "mic", so there is nothing
    // to report.
    EXPECT_EQ(after({"headset mic"}, {}).text, "");
    int opened = room.audio.opened;
    EXPECT_EQ(after({"mic"}, {}).key, "failure.microphoneMuted");
    // A muted microphone stays open. Only the message changes.
    EXPECT_EQ(room.audio.opened, opened);
    EXPECT_EQ(after({}, {}).text, "");
    devices.program_is_muted = true;
    EXPECT_EQ(after({}, {}).text, "„Talvori KQ“ ist im Mixer des Systems stummgeschaltet oder steht auf 0 %");
    devices.program_is_muted = false;

    // "mic" is still in the list of inputs but marked as unplugged. That is enough for the default
    // microphone to take its place.
    auto replaced = after({}, {"mic"});
    EXPECT_EQ(replaced.key, "failure.microphoneReplaced");
    EXPECT_NE(replaced.kind, failure::microphone) << "the user is heard";
    EXPECT_THAT(room.audio.open_inputs(), ElementsAre("headset mic"));
    EXPECT_EQ(after({}, {"mic", "headset mic"}).key, "failure.microphoneUnplugged");
    EXPECT_EQ(after({}, {}).text, "");
    EXPECT_THAT(room.audio.open_inputs(), ElementsAre("mic"));

    devices = built_in;
    room.settings.input_device_id = "ma-headset mic";
    auto gone = after({}, {});
    EXPECT_EQ(gone.text, "„headset mic“ ist nicht eingesteckt: „mic“ springt ein");
    EXPECT_NE(gone.kind, failure::microphone);
    devices = {{"mic"}, {}, "mic", ""};
    // Compare the test above, where the missing loudspeaker is reported. Here the message about
    // the replaced microphone takes precedence over it.
    EXPECT_EQ(after({}, {}).key, gone.key) << "that no loudspeaker is left hides nothing of it";
}

TEST(DeviceStreams, SaysSoWhenTheUsualMicrophoneIsPulledOut) {
    AudioDevices other_default = with_headset, one_device{{"card"}, {"speaker"}, "card", "speaker"}, plug_out,
                 other_plug;
    other_default.default_input = "mic";
    other_plug = plug_out = one_device;
    // One device can have several microphones, and the first in this list is the one in use. In
    // `plug_out` the headset is gone and "built in" takes over, which needs a hint. In
    // `other_plug` both are still there in another order, which counts as the user's choice.
    one_device.microphones["card"] = {"headset", "built in"};
    plug_out.microphones["card"] = {"built in"};
    other_plug.microphones["card"] = {"built in", "headset"};
    const auto hint = [](std::string device, std::string other) {
        return "„" + device + "“ ist nicht eingesteckt: „" + other + "“ springt ein";
    };
    const std::string pulled_out = hint("headset mic", "mic");
    using Devices = std::vector<std::pair<AudioDevices, std::string>>;
    // Each course is a row of device lists, each with the message expected after it. A list with a
    // speaker but no microphone means that the headset was pulled out, and the next microphone is
    // then taken as newly plugged in, without a hint. A list with no devices at all means that the
    // sound server is gone, so the missing headset is still reported when the server returns.
    for (auto& [what, course] : std::vector<std::pair<std::string, Devices>>{
             {"until it is back", {{with_headset, ""}, {built_in, pulled_out}, {other_default, ""}}},
             {"his own choice", {{with_headset, ""}, {other_default, ""}, {built_in, ""}}},
             {"another headset",
              {{with_headset, ""},
               {{{}, {"speaker"}, "", "speaker"}, "Kein Mikrofon gefunden"},
               {built_in, ""},
               {{{"other mic"}, {"speaker"}, "other mic", "speaker"}, ""}}},
             {"another headset that is not yet the usual one",
              {{with_headset, ""},
               {{{}, {"speaker"}, "", "speaker"}, "Kein Mikrofon gefunden"},
               {{{"other mic"}, {"speaker"}, "", "speaker"}, "Kein Mikrofon gefunden"},
               {{{"other mic"}, {"speaker"}, "other mic", "speaker"}, ""}}},
             {"a sound server that comes back without it",
              {{with_headset, ""}, {{}, "Kein Mikrofon gefunden"}, {built_in, pulled_out}}},
             {"plugged in", {{built_in, ""}, {with_headset, ""}}},
             {"a device with two",
              {{one_device, ""}, {plug_out, hint("headset", "built in")}, {one_device, ""}}},
             {"his own choice of two", {{one_device, ""}, {other_plug, ""}}}}) {
        // A new room for each course, because the streams remember which microphone was used
        // before.
        Room room;
        for (auto& [devices, text] : course) {
            room.audio.plug(devices);
            room.live(5s);
            EXPECT_EQ(room.streams.error().text, text) << what;
        }
    }

    // The user plugs in a headset and unplugs it half a second later. The sound server needs some time before
    // it reports another microphone. The user must still be told that another microphone is used.
    Room hasty;
    // The list in the middle has the microphone "mic" but names no default device. Each list lasts
    // for only five updates.
    for (auto& devices : {with_headset, AudioDevices{built_in.inputs, built_in.outputs}, built_in}) {
        hasty.audio.plug(devices);
        hasty.live(500ms);
    }
    EXPECT_EQ(hasty.streams.error().text, pulled_out);

    Room room;
    // The steps below share one room and depend on their order, since each starts with what the
    // streams remember from the step before.
    auto after = [&](const AudioDevices& devices) {
        room.audio.plug(devices);
        room.live(3s);
        return room.streams.error().text;
    };
    after(with_headset);
    // The user leaves the server and then unplugs the headset. They only need a warning when they join again.
    room.microphone_wanted = false;
    EXPECT_EQ(after(built_in), "");
    room.microphone_wanted = true;
    // The same list as before, but now the microphone is wanted, and the warning that was held
    // back appears. After `user_has_looked` it must not come back.
    EXPECT_EQ(after(built_in), pulled_out);
    room.streams.user_has_looked();
    EXPECT_EQ(after(built_in), "");
    // The user takes a laptop out of its docking station. All devices of the station disappear one after
    // another. When the user needs the microphone again, they must be told that another one is used.
    room.microphone_wanted = false;
    after(with_headset);
    room.microphone_wanted = true;
    after(with_headset);
    room.microphone_wanted = false;
    // The camera is the default only for a while. The later message must name "mic", which is in
    // use in the end, and not this device in between.
    after({{"camera", "mic"}, {"speaker"}, "camera", "speaker"});
    after(built_in);
    room.microphone_wanted = true;
    EXPECT_EQ(after(built_in), pulled_out);
    // The user only listens to music with this headset. So when it is unplugged, they need no warning that
    // another microphone is used.
    room.microphone_wanted = false;
    // Unlike in the step before, the headset's microphone is never wanted while it is plugged in,
    // so nobody misses it.
    after(with_headset);
    after(built_in);
    room.microphone_wanted = true;
    EXPECT_EQ(after(built_in), "");
}

TEST(DeviceStreams, AMicrophoneMutedInTheMixerIsNotReplacedByAnOpenOne) {
    // Takes the list by value, so `with_headset` and `built_in` themselves stay unmuted for the
    // other courses.
    auto muted = [](AudioDevices devices, const char* microphone) {
        devices.muted_inputs = {microphone};
        return devices;
    };
    AudioDevices headset_muted = muted(with_headset, "headset mic"), mic_muted = muted(built_in, "mic"),
                 just_come = muted(with_headset, "mic"), mic_chosen = with_headset, laptop = built_in;
    just_come.default_input = mic_chosen.default_input = "mic";
    laptop.microphones["mic"] = {"jack", "lid"};
    AudioDevices jack_muted = muted(laptop, "mic"), jack_empty = laptop;
    jack_empty.microphones["mic"] = {"lid"};
    struct Case {
        std::string what;
        std::vector<AudioDevices> course;
        bool stays_muted;
        bool push_to_talk = false;
    };
    // If the muted microphone is replaced without the user's choice, no other may open. This does
    // not hold if it was unmuted before, if the default changed while the headset was still
    // plugged in, or with push-to-talk.
    for (auto& [what, course, stays_muted, push_to_talk] :
         std::vector<Case>{{"pulled out", {headset_muted, built_in}, true},
                           {"pulled out while no other is the usual one",
                            {headset_muted, {{"mic"}, {"speaker"}, "", "speaker"}, built_in},
                            true},
                           {"plugged in", {mic_muted, just_come, with_headset}, true},
                           {"another plug of the same device", {jack_muted, jack_empty}, true},
                           {"opened in the mixer before", {headset_muted, with_headset, built_in}, false},
                           {"his own choice", {headset_muted, mic_chosen}, false},
                           {"with a key to talk", {headset_muted, built_in}, false, true}}) {
        Room room;
        room.settings.push_to_talk = push_to_talk;
        room.audio.plug(course[0]);
        room.live(5s);
        // The first list had 5 s to settle. The later ones get only three updates each, so the
        // decision must be made soon after a change.
        for (auto& devices : std::span(course).subspan(1)) {
            room.audio.plug(devices);
            room.live(300ms);
        }
        EXPECT_EQ(room.streams.waits_for_switch(), stays_muted) << what;
        EXPECT_EQ(room.audio.open_inputs().empty(), stays_muted) << what;
        // From here on a microphone is open in every case. The message appears just where the
        // streams had been waiting, and goes away after `switch_is_on`.
        room.streams.switch_is_off();
        room.live(300ms);
        EXPECT_EQ(room.audio.open_inputs().size(), 1u) << what;
        EXPECT_EQ(room.streams.error().key == "failure.microphoneStaysMuted", stays_muted) << what;
        room.streams.switch_is_on();
        room.live(300ms);
        EXPECT_NE(room.streams.error().key, "failure.microphoneStaysMuted") << what;
    }
}

TEST(DeviceStreams, ABurstOfErrorsIsOneNewStart) {
    Room room;
    room.audio.plug(built_in);
    room.live(100ms);
    room.audio.break_streams("server gone");
    room.live(500ms);
    room.audio.break_streams("server gone");
    // Half a second after the first break nothing has been opened again. The second break falls
    // into this wait, and both breaks together lead to one new start of the two streams: 2 + 2 =
    // 4.
    EXPECT_EQ(room.audio.opened, 2);
    room.live(700ms);
    EXPECT_EQ(room.audio.opened, 4);
    // A second start that was still pending from one of the breaks would show up in this time.
    room.live(5s);
    EXPECT_EQ(room.audio.opened, 4);
}

TEST(DeviceStreams, SaysSoWhileADeviceStarts) {
    Room room;
    room.audio.plug(built_in);
    room.audio.slow = true;
    room.live(3s);
    EXPECT_EQ(room.streams.error().text, "Mikrofon fehlgeschlagen: Das Gerät antwortet nicht");
    room.audio.slow = false;
    // There is no update in between: `error()` itself must notice that the device has answered.
    // The counter then shows that the slow start was not repeated during the 3 s.
    EXPECT_EQ(room.streams.error().text, "");
    EXPECT_EQ(room.audio.opened, 2);
}

TEST(DeviceStreams, StartAnewWhenTheyAreToldTo) {
    Room room;
    room.audio.plug(built_in);
    room.audio.refusal = "busy";
    room.live(3s);
    EXPECT_EQ(room.streams.error().text, "Mikrofon fehlgeschlagen: busy");
    room.audio.refusal = "";
    ++room.generation;
    // One update is enough after a new `generation`, without the wait before another try.
    room.live(100ms);
    EXPECT_EQ(room.streams.error().text, "");
    EXPECT_EQ(room.audio.opened, 2);
    // The settings are the same as before, and still both streams are opened anew. The next test
    // shows that a changed device id reopens just its own stream.
    ++room.generation;
    room.live(100ms);
    EXPECT_EQ(room.audio.opened, 4);
}

TEST(DeviceStreams, OnlyWhatIsChosenAnewIsOpenedAnew) {
    Room room;
    room.audio.plug(with_headset);
    room.live(100ms);
    for (auto [setting, device] : {std::pair(&VoiceSettings::input_device_id, "ma-mic"),
                                   {&VoiceSettings::output_device_id, "ma-speaker"}}) {
        int opened = room.audio.opened;
        room.settings.*setting = device;
        ++room.generation;
        room.live(3s);
        EXPECT_EQ(room.audio.opened, opened + 1) << device;
    }
    EXPECT_THAT(room.audio.open_inputs(), ElementsAre("mic"));
    EXPECT_THAT(room.audio.open_outputs(), ElementsAre("speaker"));
}

TEST(ChooseDevice, ByIdThenByNameThenTheDefault) {
    std::vector<std::string> devices{"a", "ma-b"};
    auto choose = [&](const char* id, const char* name = "") {
        return choose_device(devices, "default device", id, name);
    };
    // These ids stand for the default, even though the name "a" would match a device.
    for (const char* id : {"", "  ", "default", " ma-default "}) EXPECT_EQ(choose(id, "a"), "default device");
    EXPECT_EQ(choose("a"), "a");
    EXPECT_EQ(choose("ma-a"), "a");
    // Only one "ma-" is removed, so a device whose own name begins with "ma-" can still be chosen.
    EXPECT_EQ(choose("ma-ma-b"), "ma-b");
    EXPECT_EQ(choose("ma-gone", "a"), "a");
    EXPECT_EQ(choose("ma-gone", "gone too"), "default device");
}

TEST(PlaybackFeed, FitsTheMixToAnyDevice) {
    auto blocks = std::make_shared<int>(0);
    // Each call makes a feed with nothing left over from an earlier block, and sets the shared
    // counter back to 0.
    auto feed = [&] {
        *blocks = 0;
        return PlaybackFeed([blocks](auto left, auto right) {
            ++*blocks;
            std::ranges::fill(left, 0.5f);
            std::ranges::fill(right, 0.25f);
            return true;
        });
    };
    std::vector<float> samples(6 * 100);
    feed().fill(samples, {48000, 6});
    // The first two channels get left and right. The other four, like the single channel of a mono
    // device below, get the average: (0.5 + 0.25) / 2 = 0.375.
    EXPECT_THAT(std::span(samples).first(6), ElementsAre(0.5f, 0.25f, 0.375f, 0.375f, 0.375f, 0.375f));
    feed().fill(samples, {48000, 1});
    EXPECT_EQ(samples[7], 0.375f);
    PlaybackFeed slower = feed();
    // 441 samples at 44100 Hz last 10 ms, as long as a block of 480 samples at 48000 Hz. So 100
    // calls need about 100 blocks, and one more or less is allowed for the conversion of the rate.
    for (int i = 0; i < 100; ++i) slower.fill(std::span(samples).first(441 * 1), {44100, 1});
    EXPECT_NEAR(*blocks, 100, 1);
}

// The loudspeaker gets its sound from `fill`. If `fill` returns false, the loudspeaker sleeps until the
// program wakes it. `fill` requests sound in whole blocks, but a device may take only half a block at a time.
// The next call then returns the other half and requests no new block. So `fill` cannot know whether there is
// new sound by now, and must return true, even if this half is silent.
TEST(PlaybackFeed, TellsOfSilenceOnlyWhenItHasJustLooked) {
    PlaybackFeed feed([](auto left, auto right) {
        std::ranges::fill(left, 0.0f);
        std::ranges::fill(right, 0.0f);
        return false;
    });
    // Half of a block of 480 samples. The first call requests a block and passes on its `false`,
    // the second uses up the rest.
    std::vector<float> half_a_block(240);
    EXPECT_FALSE(feed.fill(half_a_block, {48000, 1}));
    EXPECT_TRUE(feed.fill(half_a_block, {48000, 1}));
}

}  // namespace
}  // namespace kq
