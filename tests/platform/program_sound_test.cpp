/*
 * Plays real tones with pacat and checks which of them the recording contains: the one from a
 * child process must be absent, the one from a detached process present. The recording's callback
 * appends to heard under lock, and listen returns what arrives within one second. The tones differ
 * in frequency, so loudness can measure each of them in the same recording.
 */
#include "platform/program_sound.h"

#include <gmock/gmock.h>

#include <cmath>
#include <fstream>
#include <mutex>
#include <numbers>
#include <thread>
#include <vector>

#include "support/temporary_folder.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// Returns how loud a tone with this frequency is in a recording; 1 = the maximum.
double loudness(const std::vector<float>& samples, double frequency) {
    // Compares the samples with a sine and a cosine, so the phase of the tone does not matter.
    double sine = 0, cosine = 0;
    for (std::size_t i = 0; i < samples.size(); i += 2) {
        // i steps over both channels and reads the first. The frame number is i / 2, which turns
        // the usual 2 * pi into pi.
        double angle = std::numbers::pi * frequency * double(i) / 48000;
        sine += samples[i] * std::sin(angle);
        cosine += samples[i] * std::cos(angle);
    }
    // One second has 96000 samples. A tone of 0.25 gives a sum of 0.25 * 48000 / 2 = 6000, and
    // 6000 * 4 / 96000 is 0.25 again. The + 1 avoids a division by zero for an empty recording.
    return std::hypot(sine, cosine) * 4 / double(samples.size() + 1);
}

TEST(ProgramSound, HasWhatOthersPlayAndNothingOfOurs) {
    TemporaryFolder folder;
    auto tone = [&](double frequency) {
        auto file = (folder.path / (std::to_string(int(frequency)) + ".raw")).string();
        std::ofstream out(file, std::ios::binary);
        // Eight seconds of tone, so that the timeout of six ends the player and not the end of the
        // file. The waits below take about four seconds, so both tones still play in the last
        // recording.
        for (int i = 0; i < 48000 * 8; ++i) {
            float sample = float(0.25 * std::sin(2 * std::numbers::pi * frequency * i / 48000));
            for (int side = 0; side < 2; ++side) out.write(reinterpret_cast<char*>(&sample), sizeof(sample));
        }
        return "timeout 6 pacat --latency-msec=50 --format=float32le --rate=48000 --channels=2 " + file;
    };

    std::mutex lock;
    std::vector<float> heard;
    auto recording = open_program_sound();
    ASSERT_TRUE(recording) << recording.error().text;
    (*recording)->start([&](std::span<const float> samples, auto) {
        std::lock_guard guard(lock);
        heard.insert(heard.end(), samples.begin(), samples.end());
    });
    auto listen = [&] {
        (std::lock_guard(lock), heard.clear());
        std::this_thread::sleep_for(1s);
        std::lock_guard guard(lock);
        return heard;
    };
    // 48000 frames of two channels in one second; the tolerance is about 83 ms.
    EXPECT_NEAR(double(listen().size()), 96000, 8000) << "silence has a length, too";

    // std::system blocks until the player ends, so it needs a thread. The jthread joins at the end
    // of the test.
    std::jthread ours([&, command = tone(400)] { EXPECT_NE(std::system(command.c_str()), 1); });
    std::this_thread::sleep_for(1s);
    EXPECT_LT(loudness(listen(), 400), 0.001) << "a child of ours";
    // `setsid` detaches the process from this program. So it counts as another program, and its sound must be
    // recorded.
    ASSERT_EQ(std::system(("setsid -f " + tone(1000)).c_str()), 0);
    std::this_thread::sleep_for(1s);
    auto both = listen();
    EXPECT_NEAR(loudness(both, 1000), 0.25, 0.02);
    EXPECT_LT(loudness(both, 400), 0.001);
}

}  // namespace
}  // namespace kq
