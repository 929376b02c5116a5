#pragma once

#include <QWidget>

namespace kq {

// Has a screen reader, if one runs, say what has happened in a window beside what its user is doing.
void read_out(QWidget& window, const QString& text);

// Tells a screen reader where the user is when he comes back to a window: the browser only tells when his
// place in the page changes.
void tell_place(QWidget& window);

}  // namespace kq
