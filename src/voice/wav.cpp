#include "voice/wav.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "voice/resampler.h"

namespace kq {
namespace {

constexpr std::size_t longest_sound = 10 * 60 * 48000;  // samples

std::uint32_t little_endian(std::string_view bytes) {
    std::uint32_t value = 0;
    for (std::size_t i = bytes.size(); i-- > 0;) value = value << 8 | std::uint8_t(bytes[i]);
    return value;
}

struct SampleFormat {
    std::uint32_t kind = 0;  // 1 = integers, 3 = floating point
    std::uint32_t channels = 0;
    std::uint32_t rate = 0;
    std::uint32_t bits = 0;
};

bool can_read(const SampleFormat& format) {
    if (format.kind == 3) return format.bits == 32;
    return format.kind == 1 &&
           (format.bits == 8 || format.bits == 16 || format.bits == 24 || format.bits == 32);
}

float read_sample(const SampleFormat& format, std::string_view bytes) {
    std::uint32_t value = little_endian(bytes);
    if (format.kind == 3) {
        auto sample = std::bit_cast<float>(value);
        return std::isfinite(sample) ? std::clamp(sample, -1.0f, 1.0f) : 0;
    }
    if (format.bits == 8) return (float(value) - 128) / 128;
    // Shift the sample to the left until it fills 32 bits, so that samples of all sizes have the same scale.
    return float(std::int32_t(value << (32 - format.bits))) / 2147483648.0f;
}

}  // namespace

Result<std::vector<float>> read_wav(std::string_view file, std::size_t seconds) {
    if (file.size() < 12 || file.substr(0, 4) != "RIFF" || file.substr(8, 4) != "WAVE")
        return fail("failure.soundKind");
    SampleFormat format;
    std::string_view data;
    bool has_format = false, has_data = false;
    for (std::size_t at = 12; at + 8 <= file.size();) {
        std::size_t size = little_endian(file.substr(at + 4, 4));
        std::string_view kind = file.substr(at, 4), body = file.substr(at + 8, size);
        if (kind == "fmt " && body.size() >= 16) {
            format = {little_endian(body.substr(0, 2)), little_endian(body.substr(2, 2)),
                      little_endian(body.substr(4, 4)), little_endian(body.substr(14, 2))};
            if (format.kind == 0xFFFE && body.size() >= 26) format.kind = little_endian(body.substr(24, 2));
            has_format = true;
        } else if (kind == "data") {
            data = body;
            has_data = true;
        }
        at += 8 + size + size % 2;
    }
    if (!has_format) return fail("failure.soundHead");
    if (!has_data) return fail("failure.soundData");

    std::size_t channels = std::max(format.channels, 1u), width = (format.bits + 7) / 8;
    if (width == 0) return fail("failure.soundFormat");
    std::size_t frames = data.size() / (width * channels);
    if (frames > 0 && !can_read(format)) return fail("failure.soundFormat");
    Resampler resampler{.from = double(std::max(format.rate, 1u)), .to = 48000};
    // If a small file claims a sample rate of 1 Hz, its converted sound would fill the memory.
    if (double(frames) * resampler.to / resampler.from > double(longest_sound) || frames > longest_sound * 4)
        return fail("failure.soundFormat");
    frames = std::min(frames, seconds * std::max(format.rate, 1u));

    std::vector<float> mono(frames);
    for (std::size_t frame = 0; frame < frames; ++frame) {
        float sum = 0;
        for (std::size_t channel = 0; channel < channels; ++channel)
            sum += read_sample(format, data.substr((frame * channels + channel) * width, width));
        mono[frame] = sum / float(channels);
    }
    std::vector<float> sound;
    resampler.convert(mono, sound);
    return sound;
}

std::vector<std::uint8_t> wav_header(std::size_t samples) {
    auto data_size = std::uint32_t(samples * sizeof(std::int16_t));
    std::vector<std::uint8_t> file;
    auto text = [&](std::string_view letters) { file.insert(file.end(), letters.begin(), letters.end()); };
    auto number = [&](std::uint32_t value, int bytes) {
        for (int i = 0; i < bytes; ++i) file.push_back(std::uint8_t(value >> (8 * i)));
    };
    text("RIFF");
    number(data_size + 36, 4);
    text("WAVEfmt ");
    number(16, 4);
    number(1, 2);  // integers
    number(1, 2);  // channels
    number(48000, 4);
    number(96000, 4);  // bytes per second
    number(2, 2);      // bytes per sample
    number(16, 2);     // bits per sample
    text("data");
    number(data_size, 4);
    return file;
}

std::vector<std::uint8_t> encode_wav(std::span<const std::int16_t> samples) {
    auto file = wav_header(samples.size());
    auto data = std::as_bytes(samples);
    file.reserve(file.size() + data.size());
    auto begin = reinterpret_cast<const std::uint8_t*>(data.data());
    file.insert(file.end(), begin, begin + data.size());
    return file;
}

}  // namespace kq
