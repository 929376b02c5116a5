#pragma once

#include <span>
#include <vector>

namespace kq {

// Converts a continuous signal to another sample rate, block by block, with linear interpolation.
struct Resampler {
    double from = 48000;
    double to = 48000;
    double position = 0;  // where the next output sample lies in the next input block, in input samples
    float last = 0;       // the last sample of the previous block

    void convert(std::span<const float> input, std::vector<float>& output);  // appends to `output`
};

}  // namespace kq
