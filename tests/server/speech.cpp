/*
 * Makes artificial speech and music and returns them as Opus packets of 20 ms, so that tests need
 * no recordings. For a sentence, vowels sends a buzz through three resonances that change with
 * each syllable. For a melody, decaying sine tones are written as interleaved stereo. Both end in
 * encode, which cuts the samples into frames.
 */
#include "server/speech.h"

#include <opus/opus.h>

#include <array>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>

namespace kq {
namespace {

constexpr double rate = 48'000;
constexpr int frame_samples = 960;

// A band-pass filter. It lets only a certain range of frequencies through, like a human mouth.
struct Resonance {
    double a = 0, b = 0, last = 0, before = 0;
    void tune(double frequency) {
        // The radius is about 0.994. It has to stay below 1, or the sound would grow instead of
        // dying away.
        double radius = std::exp(-std::numbers::pi * 90 / rate);
        a = 2 * radius * std::cos(2 * std::numbers::pi * frequency / rate);
        b = -radius * radius;
    }
    double pass(double in) {
        // The factor 1 - a - b gives a gain of 1 at frequency zero.
        double out = in * (1 - a - b) + a * last + b * before;
        before = std::exchange(last, out);
        return out;
    }
};

std::vector<float> vowels(double pitch) {
    constexpr std::array<std::array<double, 3>, 5> mouths{
        {{730, 1090, 2440}, {530, 1840, 2480}, {270, 2290, 3010}, {570, 840, 2410}, {300, 870, 2240}}};
    // The pitch is the seed, so the same pitch gives the same sentence again.
    std::mt19937 random{unsigned(pitch)};
    std::vector<float> samples;
    std::array<Resonance, 3> mouth;
    double phase = 0;
    for (int syllable = 0; syllable < 12; ++syllable) {
        auto& vowel = mouths[random() % mouths.size()];
        for (int i = 0; i < 3; ++i) mouth[i].tune(vowel[i]);
        // A syllable takes 0.14 to 0.25 seconds, so twelve take about 1.7 to 3 seconds.
        int length = int(rate * (0.14 + 0.01 * double(random() % 12)));
        for (int i = 0; i < length; ++i) {
            double way = double(i) / length;
            // The voice falls from 1.15 to 0.83 times the pitch, as at the end of a statement.
            phase += pitch * (1.15 - 0.02 * syllable - 0.1 * way) / rate;
            double pulse = phase >= 1 ? 1 : 0;
            phase -= std::floor(phase);
            double sound = pulse + 0.002 * (double(random() % 1000) / 500 - 1);
            for (auto& resonance : mouth) sound = resonance.pass(sound);
            // Fades each syllable in and out, so that the change of vowel makes no click.
            samples.push_back(float(sound * std::sin(std::numbers::pi * way)));
        }
    }
    float loudest = 0;
    for (float sample : samples) loudest = std::max(loudest, std::abs(sample));
    for (float& sample : samples) sample *= 0.4f / loudest;
    return samples;
}

std::vector<std::string> encode(std::vector<float> samples, int channels, int application) {
    int error = OPUS_OK;
    std::unique_ptr<OpusEncoder, decltype(&opus_encoder_destroy)> encoder(
        opus_encoder_create(int(rate), channels, application, &error), opus_encoder_destroy);
    std::vector<std::string> frames;
    auto step = std::size_t(frame_samples * channels);
    // Fills the last frame with silence, because Opus accepts only whole frames: 1,000 mono
    // samples become 1,920.
    samples.resize((samples.size() + step - 1) / step * step);
    for (std::size_t i = 0; encoder && i < samples.size(); i += step) {
        std::array<unsigned char, 1000> packet;
        int size = opus_encode_float(encoder.get(), &samples[i], frame_samples, packet.data(), packet.size());
        if (size > 0) frames.emplace_back(packet.begin(), packet.begin() + size);
    }
    return frames;
}

}  // namespace

std::vector<std::string> made_up_sentence(double pitch) {
    return encode(vowels(pitch), 1, OPUS_APPLICATION_VOIP);
}

std::vector<std::string> made_up_melody(double lowest, double volume) {
    constexpr int steps[] = {0, 4, 7, 12, 7, 4, 5, 9, 12, 9, 7, 11, 14, 11, 7, 4};
    std::vector<float> samples;
    double phase = 0;
    for (std::size_t note = 0; note < std::size(steps); ++note)
        for (int i = 0; i < int(rate / 2); ++i) {
            phase += lowest * std::pow(2.0, steps[note] / 12.0) / rate;
            double sound = 0.2 * volume * std::sin(2 * std::numbers::pi * phase) * std::exp(-4.0 * i / rate);
            // Notes alternate between the sides: 1 and 0.3, then 0.3 and 1.
            double left = note % 2 ? 0.3 : 1;
            samples.push_back(float(sound * left));
            samples.push_back(float(sound * (1.3 - left)));
        }
    return encode(std::move(samples), 2, OPUS_APPLICATION_AUDIO);
}

}  // namespace kq
