#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace kq {

// Reads the first `seconds` of a WAV file as mono samples at 48 kHz. Fails if the file is longer than ten
// minutes.
Result<std::vector<float>> read_wav(std::string_view file, std::size_t seconds = 600);

// `encode_wav` returns a WAV file with these mono samples at 48 kHz. `wav_header` returns only the header of
// a file with this number of samples.
std::vector<std::uint8_t> encode_wav(std::span<const std::int16_t> samples);
std::vector<std::uint8_t> wav_header(std::size_t samples);

}  // namespace kq
