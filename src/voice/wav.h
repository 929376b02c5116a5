#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace kq {

// The sound of a WAV file as mono samples at 48 kHz, or so many seconds of it. At most ten minutes, whatever
// the file claims.
Result<std::vector<float>> read_wav(std::string_view file, std::size_t seconds = 600);

// A WAV file of mono samples at 48 kHz, and its beginning alone.
std::vector<std::uint8_t> encode_wav(std::span<const std::int16_t> samples);
std::vector<std::uint8_t> wav_header(std::size_t samples);

}  // namespace kq
