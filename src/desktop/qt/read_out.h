#pragma once

#include <QWidget>

namespace kq {

// Has a screen reader, if one runs, say what has happened in a window beside what its user is doing.
void read_out(QWidget& window, const QString& text);

// Tells it where in a window the user is who comes back there: the browser tells only of what the page
// changes.
void tell_place(QWidget& window);

}  // namespace kq
