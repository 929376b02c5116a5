#pragma once

#include <string>
#include <vector>

namespace kq {

// A sentence without words, about three seconds long, in Opus frames of 20 ms. The pitch in hertz (80 to 300)
// tells voices apart.
std::vector<std::string> made_up_sentence(double pitch);

// A tune of eight seconds in stereo, from this note (in hertz) up to an octave and a tone above it.
std::vector<std::string> made_up_melody(double lowest, double volume);

}  // namespace kq
