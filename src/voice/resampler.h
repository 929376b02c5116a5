#pragma once

#include <span>
#include <vector>

namespace kq {

// Converts one continuous signal from one sample rate to another, block by block, by linear interpolation.
struct Resampler {
    double from = 48000;
    double to = 48000;
    double position = 0;  // of the next output sample, in samples of the next input block
    float last = 0;       // the last sample of the block before

    void convert(std::span<const float> input, std::vector<float>& output);  // appends to `output`
};

}  // namespace kq
