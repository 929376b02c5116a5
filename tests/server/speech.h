#pragma once

#include <string>
#include <vector>

namespace kq {

// Generates three seconds of sound that resembles speech, in Opus frames of 20 ms. `pitch` is the voice's
// pitch in hertz, from 80 to 300.
std::vector<std::string> made_up_sentence(double pitch);

// Generates a tune of eight seconds in stereo. `lowest` is the frequency of the lowest note in hertz. The
// highest note is an octave and a whole tone above it.
std::vector<std::string> made_up_melody(double lowest, double volume);

}  // namespace kq
