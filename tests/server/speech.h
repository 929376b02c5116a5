#pragma once

#include <string>
#include <vector>

namespace kq {

// A sentence without words, about three seconds long, in Opus frames of 20 ms. Voices differ by their pitch
// in hertz (80 to 300).
std::vector<std::string> made_up_sentence(double pitch);

// A tune of eight seconds in stereo. `lowest` is its lowest note in hertz; the highest is an octave and a
// tone above it.
std::vector<std::string> made_up_melody(double lowest, double volume);

}  // namespace kq
