#pragma once

#include <QImage>
#include <string>

#include "painter/request.h"

namespace kq {

struct Painted {
    PaintAnswer head;
    QImage image;
};

// Loads the libraries that read pictures. Call this once before `fork`, so that the child processes need not
// load them again. It does not read a real picture, because that could start threads, and `fork` does not
// copy threads.
void load_libraries();

Painted paint(const PaintRequest& wanted, const std::string& file);

}  // namespace kq
