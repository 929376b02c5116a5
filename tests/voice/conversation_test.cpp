#include <gtest/gtest.h>

#include <map>
#include <random>

#include "voice/microphone.h"
#include "voice/mixer.h"
#include "voice/sound.h"

namespace kq {
namespace {

using std::chrono::milliseconds;

struct Network {
    double loss = 0;
    int jitter_ms = 0;
    int gone_from_ms = 0, gone_until_ms = 0;
};

// What a listener hears of a speaker, 10 ms at a time, with a network between them.
std::vector<float> converse(std::span<const float> speech, const Network& network, double seconds) {
    Microphone microphone;
    AudioPrefs prefs;
    Mixer mixer;
    std::mt19937 random(5);
    std::multimap<int, VoicePacket> under_way;  // by the time of arrival
    std::vector<float> heard;
    std::uint16_t sequence = 0, in_spurt = 0;
    for (int ms = 0; ms < int(seconds * 1000); ms += 10) {
        std::array<float, chunk_samples> chunk{};
        auto at = std::size_t(ms) * 48;
        if (at + chunk.size() <= speech.size())
            std::ranges::copy(speech.subspan(at, chunk.size()), chunk.begin());
        if (microphone.add(chunk, prefs))
            for (auto& packet : microphone.finish_frame(prefs, {.can_transmit = true}).packets) {
                in_spurt = packet.starts_spurt ? 0 : in_spurt + 1;
                VoicePacket sent{.client_id = 1,
                                 .sequence = sequence++,
                                 .starts_spurt = in_spurt < 5,
                                 .payload = packet.payload};
                bool lost = std::uniform_real_distribution()(random) < network.loss ||
                            (ms >= network.gone_from_ms && ms < network.gone_until_ms);
                int delay = std::uniform_int_distribution(0, network.jitter_ms)(random);
                if (!lost) under_way.emplace(ms + 10 + delay, sent);
            }
        Mixer::Time now{milliseconds(ms)};
        while (!under_way.empty() && under_way.begin()->first <= ms) {
            mixer.receive("tab", under_way.begin()->second, now);
            under_way.erase(under_way.begin());
        }
        if (ms % 100 == 0) mixer.find_silent(now);
        std::array<float, 480> left, right;
        mixer.mix(left, right, 1);
        heard.insert(heard.end(), left.begin(), left.end());
    }
    return heard;
}

// The longest silence between the first and the last sound, in ms.
int longest_gap(std::span<const float> heard) {
    int gap = 0, longest = 0;
    bool begun = false;
    for (std::size_t at = 0; at + 480 <= heard.size(); at += 480) {
        if (loudness(heard.subspan(at, 480)) > 0.005f) {
            if (begun) longest = std::max(longest, gap);
            begun = true;
            gap = 0;
        } else {
            gap += 10;
        }
    }
    return longest;
}

int first_sound(std::span<const float> heard, float loud = 0.01f) {
    for (std::size_t at = 0; at + 48 <= heard.size(); at += 48)
        if (loudness(heard.subspan(at, 48)) > loud) return int(at / 48);
    return -1;
}

TEST(Conversation, SpeechArrivesWholeAndSoon) {
    std::vector<float> speech(48000);
    auto word = babble(1);
    speech.insert(speech.end(), word.begin(), word.end());
    auto heard = converse(speech, {}, 3);
    int delay = first_sound(heard) - first_sound(speech);
    EXPECT_LE(delay, 130);  // 100 ms are in store
    EXPECT_GE(delay, 60);
    EXPECT_NEAR(loudness(heard), loudness(speech) * std::sqrt(2.0f / 3), 0.01f);
    EXPECT_LE(longest_gap(heard), 10);
}

TEST(Conversation, ABadNetworkDoesNotTearSpeechApart) {
    auto speech = babble(20);
    auto heard = converse(speech, {.loss = 0.05, .jitter_ms = 30}, 20.5);
    EXPECT_LE(longest_gap(heard), 40);
    for (std::size_t at = 9600; at + 4800 <= speech.size(); at += 4800)
        EXPECT_GT(loudness(std::span(heard).subspan(at, 4800)), 0.01f) << at / 48;
}

TEST(Conversation, GoesOnByItselfWhenTheNetworkComesBack) {
    auto heard = converse(babble(8), {.gone_from_ms = 3000, .gone_until_ms = 5000}, 8);
    EXPECT_LT(loudness(std::span(heard).subspan(4 * 48000, 48000)), 0.001f);
    EXPECT_LE(longest_gap(std::span(heard).subspan(5 * 48000 + 9600)), 10);
    EXPECT_GT(loudness(std::span(heard).subspan(5 * 48000 + 9600)), 0.05f);
}

}  // namespace
}  // namespace kq
