#pragma once

#include <QImage>
#include <string>

#include "painter/request.h"

namespace kq {

struct Painted {
    PaintAnswer head;
    QImage image;
};

void load_libraries();  // does not paint anything: that could start threads, which `fork` does not copy

Painted paint(const PaintRequest& wanted, const std::string& file);

}  // namespace kq
