#pragma once

#include <gtest/gtest.h>

#include <QBuffer>
#include <QImage>
#include <string>

namespace kq {

inline std::string picture_file(const char* format, QSize size = {300, 100}) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::red);
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    EXPECT_TRUE(image.save(&buffer, format));
    return buffer.data().toStdString();
}

}  // namespace kq
