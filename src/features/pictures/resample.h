#pragma once

#include <QImage>

namespace kq {

// How far the points of the old picture reach into the new one, and with which weight.
struct ResampleFilter {
    double reach;
    double (*weight)(double distance);
};
extern const ResampleFilter catmull_rom, lanczos3;

// The picture in another size, with 32 bits for each point as it had them. Needs little memory beside it.
QImage resample(const QImage& image, QSize size, const ResampleFilter& filter);

}  // namespace kq
