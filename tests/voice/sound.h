/*
 * Makes sounds with known properties as mono samples at 48 kHz and measures how loud samples are,
 * so that a test can compare what it put in with what came out.
 */
#pragma once

#include <cmath>
#include <numbers>
#include <span>
#include <vector>

namespace kq {

// Generates a sound like speech at 48 kHz: a buzz that gets louder and softer three times a second.
inline std::vector<float> babble(double seconds) {
    std::vector<float> samples(std::size_t(seconds * 48000));
    for (std::size_t i = 0; i < samples.size(); ++i) {
        double time = double(i) / 48000, sum = 0;
        for (int harmonic = 1; harmonic <= 20; ++harmonic)
            sum += std::sin(2 * std::numbers::pi * 130 * harmonic * time) / harmonic;
        // This factor swings between 0.1 and 1.0 and starts at 0.1, so the sound begins softly.
        samples[i] = float(0.25 * sum * (0.55 - 0.45 * std::cos(2 * std::numbers::pi * 3 * time)));
    }
    return samples;
}

inline std::vector<float> tone(double seconds, float amplitude, double frequency = 440) {
    std::vector<float> samples(std::size_t(seconds * 48000));
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = amplitude * float(std::sin(2 * std::numbers::pi * frequency * double(i) / 48000));
    return samples;
}

// Root mean square: a long tone of amplitude 0.5 gives about 0.35. Without samples the result is
// 0, which avoids dividing by zero.
inline float loudness(std::span<const float> samples) {
    double energy = 0;
    for (float sample : samples) energy += double(sample) * sample;
    return samples.empty() ? 0 : float(std::sqrt(energy / double(samples.size())));
}

}  // namespace kq
