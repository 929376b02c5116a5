#include <gtest/gtest.h>

#include <cstdlib>
#include <iostream>
#include <map>
#include <random>

#include "base/files.h"
#include "support/temporary_folder.h"
#include "voice/microphone.h"
#include "voice/mixer.h"
#include "voice/sound.h"
#include "voice/wav.h"

namespace kq {
namespace {

using std::chrono::milliseconds;

// A simulated network. Packets pass it twice: from the speaker to the server, and from the server to the
// listener.
struct Network {
    double loss = 0;
    int jitter_ms = 0;
    int gone_from_ms = 0, gone_until_ms = 0;
    // the network holds back packets from this period, and then delivers all of them together
    int held_from_ms = 0, held_until_ms = 0;
    unsigned seed = 5;
};

// Sends speech over a server and this network. Returns what the listener hears.
std::vector<float> converse(std::span<const float> speech, const Network& network, double seconds) {
    Microphone microphone;
    VoiceSettings settings;
    Mixer mixer;
    std::mt19937 random(network.seed);
    std::multimap<int, VoicePacket> under_way;  // packets by their time of arrival in ms
    std::vector<float> heard;
    std::uint16_t sequence = 0, in_spurt = 0;
    for (int ms = 0; ms < int(seconds * 1000); ms += 10) {
        std::array<float, chunk_samples> chunk{};
        auto at = std::size_t(ms) * 48;
        if (at + chunk.size() <= speech.size())
            std::ranges::copy(speech.subspan(at, chunk.size()), chunk.begin());
        if (microphone.add(chunk, settings))
            for (auto& packet : microphone.finish_frame(settings, {.can_transmit = true}).packets) {
                in_spurt = packet.starts_spurt ? 0 : in_spurt + 1;
                VoicePacket sent{.client_id = 1,
                                 .sequence = sequence++,
                                 .starts_spurt = in_spurt < 5,
                                 .payload = packet.payload};
                bool lost = ms >= network.gone_from_ms && ms < network.gone_until_ms;
                int delay = 10;
                for (int leg = 0; leg < 2; ++leg) {
                    lost |= std::uniform_real_distribution()(random) < network.loss;
                    delay += std::uniform_int_distribution(0, network.jitter_ms)(random);
                }
                if (ms >= network.held_from_ms) delay = std::max(delay, network.held_until_ms - ms);
                if (!lost) under_way.emplace(ms + delay, sent);
            }
        Mixer::Time now{milliseconds(ms)};
        while (!under_way.empty() && under_way.begin()->first <= ms) {
            mixer.receive("tab", under_way.begin()->second, now);
            under_way.erase(under_way.begin());
        }
        if (ms % 100 == 0) mixer.end_silent_talkers(now);
        std::array<float, 480> left, right;
        mixer.mix(left, right, 1);
        heard.insert(heard.end(), left.begin(), left.end());
    }
    return heard;
}

// Words from a speech synthesizer, as loud as a user close to the microphone.
std::vector<float> say(const std::string& words) {
    TemporaryFolder folder;
    auto file = folder.path / "speech.wav";
    std::string command = "espeak-ng -a 90 -w '" + file.string() + "' '" + words + "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    return read_wav(read_file(file).value()).value();
}

// Returns the loudness of each 10 ms of the sound.
std::vector<float> pieces(std::span<const float> sound) {
    std::vector<float> levels;
    for (; sound.size() >= 480; sound = sound.subspan(480)) levels.push_back(loudness(sound.first(480)));
    return levels;
}

// Returns how much of a word the listener missed: 0 = nothing, 1 = everything. Compares the word with the
// heard sound, in pieces of 10 ms. The heard sound may start late or be a little shorter, so the two are
// aligned first. A piece is missed if the listener heard almost nothing at that time.
double missing(std::span<const float> said, std::span<const float> heard) {
    auto original = pieces(said), copy = pieces(heard);
    struct Way {
        double cost = 0;  // the total difference of the aligned pieces so far
        int silent = 0;
    };
    // for each piece of the heard sound: the best alignment that ends with this piece
    std::vector<Way> ways(copy.size());
    for (std::size_t i = 0; i < original.size(); ++i)
        for (std::size_t j = copy.size(); j-- > 0;) {
            if (i > 0 && j > 0 && ways[j - 1].cost < ways[j].cost + 0.01)
                ways[j] = ways[j - 1];
            else if (i > 0)
                ways[j].cost += 0.01;
            double apart = std::sqrt(original[i]) - std::sqrt(copy[j]);
            ways[j].cost += apart * apart;
            auto around = std::span(copy)
                              .subspan(j - std::min<std::size_t>(j, 1))
                              .first(std::min<std::size_t>(3, copy.size() - j));
            ways[j].silent += original[i] >= 0.003f && std::ranges::max(around) < original[i] / 10;
        }
    auto sounds = std::ranges::count_if(original, [](float level) { return level >= 0.003f; });
    return sounds ? double(std::ranges::min(ways, {}, &Way::cost).silent) / double(sounds) : 1;
}

// Returns the longest silence between the first and the last sound, in ms.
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
    EXPECT_LE(delay, 130);  // the jitter buffer holds about 100 ms of sound
    EXPECT_GE(delay, 60);
    EXPECT_NEAR(loudness(heard), loudness(speech) * std::sqrt(2.0f / 3), 0.01f);
    EXPECT_LE(longest_gap(heard), 10);
}

TEST(Conversation, ABadNetworkDoesNotTearSpeechApart) {
    auto speech = babble(20);
    for (int jitter : {30, 80}) {
        auto heard = converse(speech, {.loss = 0.05, .jitter_ms = jitter}, 20.5);
        EXPECT_LE(longest_gap(heard), 40) << jitter;
        for (std::size_t at = 14400; at + 4800 <= speech.size(); at += 4800)
            EXPECT_GT(loudness(std::span(heard).subspan(at, 4800)), 0.01f) << at / 48;
    }
}

TEST(Conversation, GoesOnByItselfWhenTheNetworkComesBack) {
    auto heard = converse(babble(8), {.gone_from_ms = 3000, .gone_until_ms = 5000}, 8);
    EXPECT_LT(loudness(std::span(heard).subspan(4 * 48000, 48000)), 0.001f);
    EXPECT_LE(longest_gap(std::span(heard).subspan(5 * 48000 + 9600)), 10);
    EXPECT_GT(loudness(std::span(heard).subspan(5 * 48000 + 9600)), 0.05f);
}

TEST(Conversation, TheTimeThatLatePacketsCostIsMadeGood) {
    auto delay = [](const Network& network) {
        auto heard = converse(babble(10), network, 11);
        std::ranges::reverse(heard);
        return 1000 - first_sound(heard);
    };
    for (Network network : {Network{}, Network{.loss = 0.05, .jitter_ms = 30}}) {
        int usual = delay(network);
        network.held_from_ms = 4000;
        network.held_until_ms = 4300;
        EXPECT_LE(delay(network), usual + 20) << network.jitter_ms;
    }
}

TEST(Conversation, TheFirstWordIsHeardSoonOnABadNetworkToo) {
    std::vector<float> speech(24000);
    auto word = babble(0.4);
    speech.insert(speech.end(), word.begin(), word.end());
    int sum = 0, times = 20;
    for (int i = 0; i < times; ++i) {
        auto heard = converse(speech, {.loss = 0.05, .jitter_ms = 30, .seed = unsigned(i)}, 2);
        std::ranges::reverse(heard);
        // Calculates the delay from the silence after the word. The recording is 2000 ms long, and the word
        // ends after 900 ms. So without a delay, the silence would last 1100 ms. `first_sound` returns the
        // real length of this silence, because `heard` has been reversed.
        sum += 1100 - first_sound(heard);
    }
    EXPECT_LT(sum / times, 130);
}

TEST(Conversation, AQuietSpeakersWordsStayWhole) {
    std::vector<std::vector<float>> words;
    for (const char* word : {"yellow wagon", "maybe", "window", "hello world", "coffee", "seventy seven"})
        words.push_back(say(word));
    std::vector<float> speech;
    std::vector<std::span<const float>> said;
    speech.reserve(60 * 48000);
    for (std::size_t i = 0; i < 5 * words.size(); ++i) {
        speech.resize(speech.size() + 36000 + 480 * (i % 7));
        auto start = speech.end();
        for (float sample : words[i % words.size()]) speech.push_back(sample / 2);
        said.emplace_back(start, speech.end());
    }
    auto torn = words[0];
    std::ranges::fill(std::span(torn).subspan(torn.size() / 3, 1920), 0.0f);
    EXPECT_GT(missing(words[0], torn), 0.01);  // checks that the measurement notices even a small gap

    double seconds = double(speech.size()) / 48000 + 1;
    for (auto& [weather, network] : std::vector<std::pair<const char*, Network>>{
             {"on a perfect network", {}},
             {"with 30 ms of jitter", {.jitter_ms = 30}},
             {"with 5 % of loss as well", {.loss = 0.05, .jitter_ms = 30}},
         }) {
        auto heard = converse(speech, network, seconds);
        double sum = 0;
        for (auto word : said)
            sum += missing(word, std::span(heard).subspan(std::size_t(word.data() - speech.data()),
                                                          word.size() + 24000));
        double percent = 100 * sum / double(said.size());
        std::cout << "    missing " << weather << ": " << percent << " %\n";
        EXPECT_LT(percent, 0.5) << weather;
    }
}

}  // namespace
}  // namespace kq
