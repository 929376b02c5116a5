#pragma once

#include <QImage>

namespace kq {

// A filter for scaling pictures: how far a pixel of the old picture reaches into the new one, and with which
// weight at which distance.
struct ResampleFilter {
    double reach;
    double (*weight)(double distance);
};
extern const ResampleFilter catmull_rom, lanczos3;

// Scales a picture. It must have 32 bits for each pixel, and keeps its format. Needs little memory beside the
// result.
QImage resample(const QImage& image, QSize size, const ResampleFilter& filter);

}  // namespace kq
