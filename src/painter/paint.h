#pragma once

#include <QImage>
#include <string>

#include "painter/request.h"

namespace kq {

struct Painted {
    PaintAnswer head;
    QImage image;
};

// Loads the libraries that read pictures, before the process calls `fork`. It does not paint anything yet:
// that could start threads, and `fork` does not copy threads.
void load_libraries();

Painted paint(const PaintRequest& wanted, const std::string& file);

}  // namespace kq
