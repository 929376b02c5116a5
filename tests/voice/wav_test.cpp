#include "voice/wav.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

std::string number(std::uint32_t value, int bytes) {
    std::string text;
    for (int i = 0; i < bytes; ++i) text += char(value >> (8 * i));
    return text;
}
std::string chunk(std::string kind, const std::string& body) {
    return kind + number(std::uint32_t(body.size()), 4) + body +
           (body.size() % 2 ? std::string(1, '\0') : "");
}
std::string format(std::uint32_t kind, std::uint32_t channels, std::uint32_t rate, std::uint32_t bits) {
    return chunk("fmt ", number(kind, 2) + number(channels, 2) + number(rate, 4) + number(0, 4) +
                             number(0, 2) + number(bits, 2));
}
std::string wave(const std::string& chunks) {
    return "RIFF" + number(0, 4) + "WAVE" + chunks;
}
std::string float_bits(float value) {
    return number(std::bit_cast<std::uint32_t>(value), 4);
}

TEST(Wav, ReadsWhatItWrites) {
    std::vector<std::int16_t> samples{0, 1, -1, 32767, -32768, 1234};
    auto file = encode_wav(samples);
    ASSERT_EQ(file.size(), 44 + 12u);
    auto read = read_wav({reinterpret_cast<const char*>(file.data()), file.size()});
    ASSERT_TRUE(read);
    ASSERT_EQ(read->size(), samples.size());
    for (std::size_t i = 0; i < samples.size(); ++i) EXPECT_FLOAT_EQ((*read)[i], float(samples[i]) / 32768);
}

TEST(Wav, ReadsTheKindsOfFilesThatAreAround) {
    auto first = [](const std::string& chunks) { return read_wav(wave(chunks)).value().at(0); };
    // A WAV file can contain other chunks before and between its "fmt " and "data" chunks, even with an odd
    // length. If there are two channels, the result is their average.
    EXPECT_FLOAT_EQ(first(chunk("LIST", "abc") + format(1, 2, 48000, 16) +
                          chunk("data", number(0x4000, 2) + number(0, 2))),
                    0.25f);
    EXPECT_FLOAT_EQ(first(format(1, 1, 48000, 8) + chunk("data", "\x40")), -0.5f);
    EXPECT_FLOAT_EQ(first(format(1, 1, 48000, 24) + chunk("data", number(0xC00000, 3))), -0.5f);
    EXPECT_FLOAT_EQ(first(format(1, 1, 48000, 32) + chunk("data", number(0x40000000, 4))), 0.5f);
    EXPECT_FLOAT_EQ(first(format(3, 1, 48000, 32) + chunk("data", float_bits(0.75f))), 0.75f);
    // Samples that are far too loud are limited. Otherwise they could damage the user's hearing.
    EXPECT_FLOAT_EQ(first(format(3, 1, 48000, 32) + chunk("data", float_bits(3e38f))), 1);
    std::string extensible = format(0xFFFE, 1, 48000, 32).substr(8) + std::string(8, '\0') + number(3, 2);
    EXPECT_FLOAT_EQ(first(chunk("fmt ", extensible) + chunk("data", float_bits(0.5f))), 0.5f);
    // If the file has another sample rate, the sound must still have the same length.
    auto resampled = read_wav(wave(format(1, 1, 44100, 16) + chunk("data", std::string(88200, '\0'))));
    EXPECT_NEAR(double(resampled->size()), 48000, 2);
    auto beginning = read_wav(wave(format(1, 1, 8000, 8) + chunk("data", std::string(80000, 'x'))), 2);
    EXPECT_NEAR(double(beginning->size()), 96000, 12);
}

TEST(Wav, RefusesTheRestWithItsReason) {
    std::string no_number = float_bits(std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(read_wav(wave(format(3, 1, 48000, 32) + chunk("data", no_number)))->at(0), 0);

    for (auto& [file, reason] : std::vector<std::pair<std::string, std::string>>{
             {"", "keine WAV-Datei"},
             {"RIFF1234AVI ....", "keine WAV-Datei"},
             {wave(""), "WAV ohne fmt"},
             {wave(chunk("data", "1234")), "WAV ohne fmt"},
             {wave(format(1, 1, 48000, 16)), "WAV ohne Daten"},
             {wave(format(7, 1, 8000, 8) + chunk("data", "1234")), "WAV-Format nicht unterstützt"},
             {wave(format(1, 1, 48000, 0) + chunk("data", "1234")), "WAV-Format nicht unterstützt"},
             // This small file would need all memory after its conversion to 48 kHz.
             {wave(format(1, 1, 1, 8) + chunk("data", std::string(1000, 'x'))),
              "WAV-Format nicht unterstützt"},
         }) {
        auto result = read_wav(file);
        ASSERT_FALSE(result) << reason;
        EXPECT_EQ(result.error().text, reason);
    }
}

}  // namespace
}  // namespace kq
