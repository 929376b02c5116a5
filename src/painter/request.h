#pragma once

#include <cstdint>

namespace kq {

// The messages between the main program and `paint-pictures`, see painter.h. Both programs are always built
// and installed together.
struct PaintRequest {
    char kind[8] = {};                        // "png", "svg"
    std::int32_t width = 0, height = 0;       // the largest size that is needed; 0 = the picture's own size
    std::int32_t seconds = 0, megabytes = 0;  // limits for CPU time and memory
    std::uint64_t size = 0;                   // the number of bytes in the file, which comes next
};

inline constexpr const char* length_units[] = {"%", "px", "em", "ex", "in", "cm", "mm", "pt", "pc", "ch"};
struct DrawingSize {
    double width = 0, height = 0;  // as written in the SVG file, in the units `width_unit` and `height_unit`
    std::int32_t width_unit = 0, height_unit = 0;
    double across = 0, down = 0;  // the same width and height in pixels
};

struct PaintAnswer {
    std::int32_t width = 0, height = 0;
    std::int32_t format = 0;  // a QImage::Format; after this come four bytes for each pixel
    DrawingSize drawing = {};
};

// sent to the main program when the process for a picture has started
inline constexpr char paint_begins = 1;
// how many seconds a picture may take in addition to its limit for CPU time, because its process may have to
// wait for a free CPU
inline constexpr int paint_patience = 5;

}  // namespace kq
