#pragma once

#include <span>
#include <vector>

namespace kq {

// Converts a continuous signal to another sample rate, block by block, with linear interpolation.
struct Resampler {
    double from = 48000;
    double to = 48000;
    double position = 0;  // position of the next output sample, in samples of the next input block
    float last = 0;       // the last sample of the previous block

    void convert(std::span<const float> input, std::vector<float>& output);  // appends to `output`
};

}  // namespace kq
