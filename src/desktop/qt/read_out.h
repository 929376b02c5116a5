#pragma once

#include <QWidget>

namespace kq {

// Has a screen reader, if one runs, say what has happened in a window beside what its user is doing.
void read_out(QWidget& window, const QString& text);

}  // namespace kq
