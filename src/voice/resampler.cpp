/*
 * Steps a fractional position through each block, interpolating one input sample late so that the
 * next block is never needed.
 */
#include "voice/resampler.h"

#include <cmath>

namespace kq {

void Resampler::convert(std::span<const float> input, std::vector<float>& output) {
    if (std::abs(from - to) < 0.5) {
        output.insert(output.end(), input.begin(), input.end());
        return;
    }
    if (input.empty()) return;
    double step = from / to;
    for (; position < double(input.size()); position += step) {
        auto index = std::size_t(position);
        float before = index > 0 ? input[index - 1] : last;
        output.push_back(before + (input[index] - before) * float(position - double(index)));
    }
    // From 48000 to 32000 the step is 1.5: a first block of 4 samples is read at 0, 1.5 and 3,
    // which leaves 0.5.
    position -= double(input.size());
    last = input.back();
}

}  // namespace kq
