#pragma once

#include <QImage>

namespace kq {

// A filter for scaling pictures. Each pixel of the new picture is a weighted average of nearby pixels of the
// old one. `reach` is the greatest distance at which an old pixel still counts, and `weight` tells how much
// it counts at a distance.
struct ResampleFilter {
    double reach;
    double (*weight)(double distance);
};
extern const ResampleFilter catmull_rom, lanczos3;

// Scales a picture. It must have 32 bits for each pixel, and keeps its format. Needs little memory beside the
// result.
QImage resample(const QImage& image, QSize size, const ResampleFilter& filter);

}  // namespace kq
