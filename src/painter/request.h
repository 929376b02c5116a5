#pragma once

#include <cstdint>

namespace kq {

// What goes to and fro between the program and the one that paints for it, see painter.h. Both are built and
// installed together.
struct PaintRequest {
    char kind[8] = {};                        // "png", "svg"
    std::int32_t width = 0, height = 0;       // the most that is wanted; 0 = as it is
    std::int32_t seconds = 0, megabytes = 0;  // of a processor's time, and of memory
    std::uint64_t size = 0;                   // of the file, which follows
};

inline constexpr const char* length_units[] = {"%", "px", "em", "ex", "in", "cm", "mm", "pt", "pc", "ch"};
struct DrawingSize {
    double width = 0, height = 0;  // as the drawing gives them, in these units
    std::int32_t width_unit = 0, height_unit = 0;
    double across = 0, down = 0;  // in pixels
};

struct PaintAnswer {
    std::int32_t width = 0, height = 0;
    std::int32_t format = 0;  // of QImage; four bytes for each pixel follow
    DrawingSize drawing = {};
};

inline constexpr char paint_begins = 1;   // the first thing that it says
inline constexpr int paint_patience = 5;  // seconds that a picture may wait for a processor

}  // namespace kq
