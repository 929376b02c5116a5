#pragma once

#include <QImage>
#include <string>

#include "painter/request.h"

namespace kq {

struct Painted {
    PaintAnswer head;
    QImage image;
};

// must not paint anything, because that could start threads, and `fork` does not copy those
void load_libraries();

Painted paint(const PaintRequest& wanted, const std::string& file);

}  // namespace kq
