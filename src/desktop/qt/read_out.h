#pragma once

#include <QWidget>

namespace kq {

// Has a screen reader, if one runs, say what has happened in a window beside what its user is doing.
void read_out(QWidget& window, const QString& text);

// The same for a screen reader that has just been switched on and cannot be told of windows yet. It may take
// half a minute until it listens.
void read_out_to_new_reader(const QString& text);

// Tells a screen reader where the user is when he comes back to a window: the browser only tells when his
// place in the page changes.
void tell_place(QWidget& window);

}  // namespace kq
