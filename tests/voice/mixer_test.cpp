#include "voice/mixer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "voice/microphone.h"
#include "voice/sound.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using testing::Contains, testing::ElementsAre, testing::Not;

std::vector<VoicePacket> packets_of(std::span<const float> sound, std::uint16_t client = 7,
                                    std::uint16_t first = 0) {
    Microphone microphone;
    VoiceSettings settings{.voice_activation = false};
    std::vector<VoicePacket> result;
    for (std::size_t at = 0; at + chunk_samples <= sound.size(); at += chunk_samples)
        if (microphone.add(std::span(sound).subspan(at).first<chunk_samples>(), settings))
            for (auto& packet : microphone.finish_frame(settings, {.can_transmit = true}).packets)
                result.push_back({.client_id = client,
                                  .sequence = std::uint16_t(first + result.size()),
                                  .starts_spurt = result.size() < 5,
                                  .payload = packet.payload});
    return result;
}

// Returns packets of a person who talks without a pause.
std::vector<VoicePacket> packets(int count, std::uint16_t client = 7, std::uint16_t first = 0) {
    return packets_of(tone(count * 0.02, 0.3f), client, first);
}

struct Listener {
    Mixer mixer;
    Mixer::Time now{};

    std::optional<TalkUpdate> receive(const VoicePacket& packet) { return mixer.receive("tab", packet, now); }
    void end_spurt(std::uint16_t sequence) { receive({.client_id = 7, .sequence = sequence}); }

    float left = 0, right = 0;  // the loudness of the sound that `hear` has played last
    void hear(int chunks = 1, float gain = 1) {
        std::vector<float> lefts, rights;
        for (int i = 0; i < chunks; ++i) {
            std::array<float, 480> l, r;
            mixer.mix(l, r, gain);
            lefts.insert(lefts.end(), l.begin(), l.end());
            rights.insert(rights.end(), r.begin(), r.end());
        }
        left = loudness(lefts);
        right = loudness(rights);
    }
    // Plays everything in the jitter buffer. Returns the number of chunks.
    int store() {
        for (int chunks = 0;; ++chunks) {
            hear();
            if (left < 1e-4f) return chunks;
        }
    }
};

TEST(Mixer, KeepsAHundredMillisecondsInStoreBeforeItPlays) {
    Listener listener;
    auto speech = packets(10);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(listener.receive(speech[std::size_t(i)]).has_value(), i == 0);
    listener.hear();
    EXPECT_EQ(listener.left, 0);
    listener.receive(speech[4]);
    listener.hear();
    EXPECT_GT(listener.left, 0.05f);

    // The user can choose a longer latency, which makes the jitter buffer longer. A short word is still
    // played as soon as it is complete.
    Listener patient;
    patient.mixer.set_client_audio("tab", 7, {.latency_ms = 500});
    for (auto& packet : speech) patient.receive(packet);
    patient.hear();
    EXPECT_EQ(patient.left, 0);
    patient.end_spurt(10);
    EXPECT_EQ(patient.store(), 20);
}

TEST(Mixer, PutsPacketsInOrderAndFillsGaps) {
    struct Case {
        std::vector<int> arrivals;
        int chunks;  // how much sound is played, in chunks of 10 ms
    };
    auto speech = packets(12, 7, 65530);
    for (auto& [arrivals, chunks] : std::vector<Case>{
             {{0, 1, 2, 3, 4, 5, 6, 7}, 16},  // normal order; the sequence number overflows
             {{0, 1, 1, 2, 3, 4, 3, 5}, 12},  // some packets arrive twice
             {{2, 0, 1, 4, 3, 6, 5, 7}, 16},  // some packets arrive in the wrong order
             // Packet 3 arrives too late: the mixer has already filled its gap with generated sound.
             {{0, 1, 2, 4, 5, 6, 7, 8, 3}, 18},
             {{0, 1, 2, 3, 4, 7, 8}, 18},  // two packets are lost
             // If so many packets are missing, the speaker has paused. So the mixer does not fill the gap
             // with generated sound.
             {{0, 1, 2, 3, 4, 11}, 12},
         }) {
        Listener listener;
        for (int index : arrivals) listener.receive(speech[std::size_t(index)]);
        listener.end_spurt(std::uint16_t(65530 + std::ranges::max(arrivals) + 1));
        EXPECT_EQ(listener.store(), chunks) << testing::PrintToString(arrivals);
    }
}

TEST(Mixer, APacketThatIsMissingHoldsUpNoneAndHasTimeUntilItsTurn) {
    Listener listener;
    auto speech = packets(5);
    for (int index : {0, 1, 3, 4}) listener.receive(speech[std::size_t(index)]);
    listener.hear(3);
    EXPECT_GT(listener.left, 0.02f);
    listener.receive(speech[2]);
    listener.end_spurt(5);
    EXPECT_EQ(listener.store(), 7);
}

TEST(Mixer, AWordIsHeardInTimeAndWholeThoughSomeOfItsFirstPacketsAreLost) {
    auto speech = packets(6);
    Listener listener;
    for (int index : {0, 1, 2}) listener.receive(speech[std::size_t(index)]);
    listener.hear(8);
    EXPECT_EQ(listener.left, 0);
    listener.hear();
    EXPECT_GT(listener.left, 0.02f);

    // The second packet also contains a copy of the first packet's sound.
    Listener other;
    for (int index : {1, 2, 3, 4, 5}) other.receive(speech[std::size_t(index)]);
    other.end_spurt(6);
    EXPECT_EQ(other.store(), 12);
}

TEST(Mixer, AWordIsHeardInTimeThoughItsFirstPacketsAreOutOfOrder) {
    Listener listener;
    auto speech = packets(6);
    for (int index : {4, 0, 1, 2, 3}) listener.receive(speech[std::size_t(index)]);
    listener.now += 25ms;
    listener.receive(speech[5]);
    listener.end_spurt(6);
    listener.hear(30);
    // The mixer wants to have five packets before it plays a new word, but only three arrive. Each packet
    // contains 20 ms of sound. So the mixer waits 40 ms for the other two, and then plays the word without
    // them.
    for (auto& packet : packets(3, 7, 7)) listener.receive(packet);
    listener.hear(4);
    EXPECT_EQ(listener.left, 0);
    listener.hear();
    EXPECT_GT(listener.left, 0.02f);
}

TEST(Mixer, AfterAnOutageTheJitterBufferIsAsFullAsBefore) {
    struct Case {
        const char* what;
        bool ends_late;
        int next;  // the first packet after the network failure
    };
    for (auto& [what, ends_late, next] : {Case{"lost in the middle of a word", false, 30},
                                          {"lost for long", false, 200},
                                          {"a late end", true, 6}}) {
        Listener listener;
        auto speech = packets(250);
        for (int i = 0; i < 5; ++i) listener.receive(speech[std::size_t(i)]);
        listener.hear(40);
        if (ends_late) listener.end_spurt(5);
        listener.hear(100);  // the mixer plays on, as when other people are talking
        for (int i = 0; i < 5; ++i) {
            auto& packet = speech[std::size_t(next + i)];
            packet.starts_spurt = ends_late;
            listener.receive(packet);
            if (i >= 2) continue;
            listener.hear(2);
            EXPECT_EQ(listener.left, 0) << what;
        }
        listener.hear();
        EXPECT_GT(listener.left, 0.02f) << what;
    }
}

TEST(Mixer, BridgesAShortSilenceOfTheNetworkAndNeverGrowsStale) {
    Listener listener;
    auto speech = packets(60);
    for (int i = 0; i < 5; ++i) listener.receive(speech[std::size_t(i)]);
    listener.hear(10);
    listener.hear(2);
    EXPECT_GT(listener.left, 0.02f);  // the mixer fills the gap with generated sound
    // If a packet arrives after the mixer has filled its gap with generated sound, the packet is not played.
    listener.receive(speech[6]);
    listener.end_spurt(7);
    EXPECT_EQ(listener.store(), 2);

    // The last packet of a short word is lost. The mixer must still play the word.
    Listener word;
    for (auto& packet : packets(3)) word.receive(packet);
    word.hear();
    EXPECT_EQ(word.left, 0);
    word.now += 500ms;
    word.mixer.end_silent_talkers(word.now);
    EXPECT_EQ(word.store(), 6);

    Listener flooded;
    for (auto& packet : speech) flooded.receive(packet);
    flooded.end_spurt(60);
    // All 60 packets have arrived at once. The jitter buffer keeps only 400 ms of their sound: its usual 100
    // ms and 300 ms more.
    EXPECT_EQ(flooded.store(), 40);
}

TEST(Mixer, SpeakersWithUnusualPacketNumbersAreHeard) {
    struct Case {
        const char* what;
        std::function<int(int)> sequence;
        int longest_silence;  // in chunks of 10 ms
    };
    auto speech = packets(200);
    for (auto& [what, sequence, longest_silence] : std::vector<Case>{
             {"from 0 again", [](int i) { return i < 100 ? 5000 + i : i - 100; }, 0},
             {"from 0 again, soon", [](int i) { return i % 60; }, 50},
             {"far ahead", [](int i) { return i < 100 ? i : i + 30'000; }, 0},
             {"every second number", [](int i) { return 2 * i; }, 1},
         }) {
        Listener listener;
        int silent = 0, longest = 0;
        for (int i = 0; i < 200; ++i) {
            auto packet = speech[std::size_t(i)];
            packet.sequence = std::uint16_t(sequence(i));
            packet.starts_spurt = false;
            listener.receive(packet);
            for (int chunk = 0; chunk < 2; ++chunk, listener.now += 10ms) {
                listener.hear();
                silent = listener.left > 0.02f || i < 5 ? 0 : silent + 1;
                longest = std::max(longest, silent);
            }
        }
        EXPECT_LE(longest, longest_silence) << what;
        EXPECT_LE(listener.store(), 130) << what;  // at most 1.3 s of sound may wait
    }
}

TEST(Mixer, NumbersWithoutOrderLeaveNothingBehind) {
    Listener listener;
    auto speech = packets(100);
    auto receive = [&](int sequence, bool ends = false) {
        auto packet = speech[std::size_t(sequence % 100)];
        packet.sequence = std::uint16_t(sequence);
        packet.starts_spurt = false;
        if (ends) packet.payload.clear();
        listener.receive(packet);
    };
    receive(44'000);
    receive(11'000, true);
    listener.hear();
    receive(1);
    receive(22'001);
    listener.hear();
    for (int i = 33'001; i < 33'101; ++i) {
        receive(i);
        listener.hear(i < 33'006 ? 1 : 2);
    }
    listener.end_spurt(33'101);
    // The packet numbers have jumped several times. The jitter buffer must still contain sound afterwards.
    EXPECT_GE(listener.store(), 4);
}

TEST(Mixer, TheLastPacketsInStoreArePlayedWhole) {
    Listener listener;
    // Eight packets contain more sound than the jitter buffer needs. After them no more packets arrive.
    for (auto& packet : packets(8)) listener.receive(packet);
    EXPECT_EQ(listener.store(), 19);  // 190 ms; the last 100 ms are generated, because packets are missing
}

TEST(Mixer, MusicIsShortenedOnlyWhereItRepeatsItself) {
    auto melody = tone(2, 0.3f), rustling = melody;
    std::mt19937 random(1);
    for (float& sample : rustling) sample += std::uniform_real_distribution(-0.15f, 0.15f)(random);
    auto heard = [](std::span<const float> sound, Codec codec, int jump = 0) {
        Listener listener;
        auto sent = packets_of(sound);
        int chunks = 0;
        for (std::size_t i = 0; i < sent.size(); ++i) {
            sent[i].codec = codec;
            if (i >= 20) sent[i].sequence = std::uint16_t(sent[i].sequence + jump);
            listener.receive(sent[i]);
            // The loudspeaker starts after the first five packets, and later pauses while three packets
            // arrive. These three packets stay in the jitter buffer, which then contains 60 ms more than it
            // needs.
            if (i < 5 || (i > 30 && i < 34)) continue;
            listener.hear(2);
            chunks += 2;
        }
        listener.end_spurt(std::uint16_t(sent.back().sequence + 1));
        return chunks + listener.store();
    };
    EXPECT_LE(heard(melody, Codec::opus_music), 196);
    EXPECT_LE(heard(rustling, Codec::opus_voice), 196);
    EXPECT_LE(heard(melody, Codec::opus_voice, 30'000), 196) << "a jump in the count is no late packet";
    EXPECT_EQ(heard(rustling, Codec::opus_music), 200);
}

TEST(Mixer, EveryClientHasItsOwnVolumeAndPlace) {
    auto heard = [](auto prepare, float gain = 1) {
        Listener listener;
        for (auto& packet : packets(10)) listener.receive(packet);
        prepare(listener.mixer);
        listener.hear(8, gain);
        return std::pair(listener.left, listener.right);
    };
    auto [left, right] = heard([](Mixer&) {});
    EXPECT_EQ(left, right);
    EXPECT_NEAR(heard([](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.volume = 50}); }).first, left / 2,
                1e-4);
    EXPECT_NEAR(heard([](Mixer&) {}, 0.5f).first, left / 2, 1e-4);
    EXPECT_EQ(heard([](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.muted = true}); }).first, 0);
    EXPECT_EQ(heard([](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.volume = -5}); }).first, 0);
    EXPECT_EQ(heard([](Mixer& mixer) { mixer.set_deafened({"tab"}); }).first, 0);
    EXPECT_GT(heard([](Mixer& mixer) { mixer.set_deafened({"other"}); }).first, 0);
    auto placed =
        heard([](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.position = StereoGains{0.5f, 1}}); });
    EXPECT_NEAR(placed.first, left / 2, 1e-4);
    EXPECT_NEAR(placed.second, right, 1e-4);
    auto absurd = heard([](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.volume = 1e300}); });
    EXPECT_LE(absurd.first, 1);
    EXPECT_GT(absurd.first, 0);
}

TEST(Mixer, PlaysSixteenSoundsAndClipsSoftly) {
    Listener listener;
    for (int i = 0; i < 17; ++i) listener.mixer.play(std::vector<float>(480, i == 0 ? 0.5f : 0.01f), 1);
    listener.hear();
    // The mixer plays at most 16 sounds at once. So the 17th sound has replaced the first one, which was the
    // only loud one.
    EXPECT_NEAR(listener.left, 0.16, 1e-5);
    listener.hear();
    EXPECT_EQ(listener.left, 0);
    listener.mixer.play(std::vector<float>(480, 1.2f), 1);
    listener.hear();
    EXPECT_NEAR(listener.left, 0.8 + 0.2 * std::tanh(2), 1e-5);
}

TEST(Mixer, PlaysTheSoundOfVideosWithTheirConnection) {
    Listener listener;
    std::vector<float> pairs;
    for (int i = 0; i < 960; ++i) pairs.insert(pairs.end(), {0.5f, 0.1f});
    auto play = [&] { listener.mixer.play_video("tab", 1, pairs); };
    play();
    listener.hear();
    EXPECT_EQ(listener.left, 0) << "a little is kept in store";
    play();
    listener.hear(1, 0.5);
    EXPECT_NEAR(listener.left, 0.25, 0.01);
    EXPECT_NEAR(listener.right, 0.05, 0.01);
    listener.mixer.set_deafened({"tab"});
    listener.hear();
    EXPECT_EQ(listener.left, 0);
    listener.mixer.set_deafened({});
    for (int i = 0; i < 1000; ++i) play();
    EXPECT_LE(listener.store(), 20) << "what is late is never heard later and later";
}

TEST(Mixer, NeverSaysTwoWordsAtOnce) {
    Listener listener;
    auto say = [&](float word, std::size_t seconds, SoundTurn turn) {
        listener.mixer.play(std::vector<float>(seconds * 48'000, word), 1, turn);
    };
    // Returns the loudness of the sounds that are heard one after the other, in percent. 0 = a pause.
    auto heard = [&] {
        std::vector<int> words;
        for (int i = 0; i < 1200; ++i) {
            listener.hear();
            int word = int(std::lround(listener.left * 100));
            if (words.empty() || words.back() != word) words.push_back(word);
        }
        return words;
    };
    for (float word : {0.1f, 0.2f, 0.3f, 0.4f, 0.5f}) say(word, 1, SoundTurn::next);
    EXPECT_THAT(heard(), ElementsAre(10, 0, 20, 0, 30, 0)) << "the rest would come too late";
    say(0.1f, 10, SoundTurn::next);
    say(0.2f, 1, SoundTurn::next);
    EXPECT_THAT(heard(), ElementsAre(10, 30, 10, 0)) << "a tune holds nobody up for long";
    say(0.1f, 1, SoundTurn::next);
    say(0.2f, 1, SoundTurn::next);
    listener.hear();
    say(0.3f, 1, SoundTurn::now);
    say(0.4f, 1, SoundTurn::next);
    auto words = heard();
    EXPECT_THAT(std::vector(words.end() - 4, words.end()), ElementsAre(30, 0, 40, 0));
    EXPECT_THAT(words, Not(Contains(20)));

    // A sound starts while there is no loudspeaker. The user plugs in a headset much later, when another
    // sound starts. The mixer must then play only this new sound.
    say(0.1f, 1, SoundTurn::next);
    for (int i = 0; i < 10; ++i) listener.mixer.end_silent_talkers(listener.now += 1s);
    say(0.2f, 1, SoundTurn::next);
    EXPECT_THAT(heard(), ElementsAre(20, 0));
}

TEST(Mixer, HearsAHundredAtOnceButNotAsManyAsAServerCanMakeUp) {
    Listener listener;
    auto speak = [&](int first, int end) {
        int heard = 0;
        for (int client = first; client < end; ++client)
            heard += listener.receive({.client_id = std::uint16_t(client), .payload = "x"}).has_value();
        return heard;
    };
    EXPECT_EQ(speak(1, 101), 100);
    EXPECT_LT(speak(101, 20'000), 100);
    listener.now += 1s;  // these people have stopped talking, so the mixer accepts others again
    listener.mixer.end_silent_talkers(listener.now);
    EXPECT_EQ(speak(20'000, 20'100), 100);
}

TEST(Mixer, NoticesWhenASpeakerHasFallenSilent) {
    Listener listener;
    auto speech = packets(5);
    auto silent = [&] { return listener.mixer.end_silent_talkers(listener.now).size(); };
    for (auto& packet : speech) listener.receive(packet);
    EXPECT_EQ(listener.mixer.talking_clients("tab"), std::set<std::uint16_t>{7});
    listener.now += 400ms;
    EXPECT_EQ(silent(), 0u);
    listener.now += 1ms;
    EXPECT_EQ(silent(), 1u);
    EXPECT_TRUE(listener.mixer.talking_clients("tab").empty());

    // The speaker's last packet has arrived. So the mixer reports the end as soon as it has played
    // everything.
    for (auto& packet : packets(5, 7, 5)) listener.receive(packet);
    listener.end_spurt(10);
    EXPECT_EQ(silent(), 0u);
    listener.hear(30);
    EXPECT_EQ(silent(), 1u);

    for (auto& packet : packets(5, 8)) listener.receive(packet);
    EXPECT_EQ(listener.mixer.remove_connection("tab").size(), 2u);
    EXPECT_TRUE(listener.mixer.talking_clients("tab").empty());
}

TEST(Mixer, WhatTheUserHasSetOutlastsALongSilence) {
    const std::map<std::string, std::function<void(Mixer&)>> silencers{
        {"volume", [](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.volume = 0}); }},
        {"muted", [](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.muted = true}); }},
        {"latency", [](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.latency_ms = 1000}); }},
        {"position",
         [](Mixer& mixer) { mixer.set_client_audio("tab", 7, {.position = StereoGains{.left = 0}}); }},
        {"deafened", [](Mixer& mixer) { mixer.set_deafened({"tab"}); }},
        {"", [](Mixer&) {}}};
    for (auto& [name, silence] : silencers) {
        Listener listener;
        silence(listener.mixer);
        for (int spurt = 0; spurt < 2; ++spurt) {
            listener.mixer.end_silent_talkers(listener.now += 2min);
            for (auto& packet : packets(10)) listener.receive(packet);
            listener.hear(10);
            EXPECT_EQ(listener.left > 0.01f, name.empty()) << name;
        }
    }
}

TEST(Mixer, SpeechBeginsAndEndsWithoutAClick) {
    // If many packets arrive at once, the mixer skips some of their sound. This must not cause a click. Some
    // clients never send the packet that marks the end of speech, so the test runs with and without this
    // packet.
    for (int at_once : {5, 7, 8, 9, 10, 11, 12})
        for (bool ends : {true, false}) {
            Listener listener;
            auto speech = packets(20);
            float last = 0, steepest = 0;
            for (int i = 0; i < 40; ++i) {
                if (i == at_once - 1)
                    for (int early = 0; early < i; ++early) listener.receive(speech[std::size_t(early)]);
                if (i >= at_once - 1 && i < 20) listener.receive(speech[std::size_t(i)]);
                if (i == 20 && ends) listener.end_spurt(20);
                for (int chunk = 0; chunk < 2; ++chunk) {
                    std::array<float, 480> left, right;
                    listener.mixer.mix(left, right, 1);
                    for (float sample : left)
                        steepest = std::max(steepest, std::abs(sample - std::exchange(last, sample)));
                }
            }
            // A tone of 440 Hz with an amplitude of 0.3 changes by at most 0.017 from one sample to the next.
            // A click would change more.
            EXPECT_LT(steepest, 0.03f) << at_once << ends;
        }
}

}  // namespace
}  // namespace kq
