#pragma once

#include <QColor>
#include <QPoint>
#include <QSize>
#include <QString>

#include "base/numbers.h"
#include "desktop/desktop.h"

namespace kq {

// Converts texts, sizes and positions between our own types and those of Qt.

inline QString text(std::string_view utf8) {
    return QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size()));
}

// Reads a colour. In our colours the alpha value comes last, "#rrggbbaa", but Qt expects it first.
inline QColor colour(std::string_view name) {
    if (name.size() != 9) return QColor(text(name));
    return QColor(text("#" + std::string(name.substr(7)) + std::string(name.substr(1, 6))));
}

// Rounds a length and limits it to 16 bits, which is the limit of window systems. Pages can send any number.
inline int pixels(double length) {
    return saturate<std::int16_t>(std::round(length));
}
inline QSize pixels(Size size) {
    return {pixels(size.width), pixels(size.height)};
}
inline QPoint pixels(Position position) {
    return {pixels(position.x), pixels(position.y)};
}

inline Size size_of(QSize size) {
    return {double(size.width()), double(size.height())};
}
inline Position position_of(QPoint point) {
    return {double(point.x()), double(point.y())};
}

}  // namespace kq
