#pragma once

#include <QWidget>

namespace kq {

// Lets a screen reader, if one runs, say what has happened in a window outside of the place where the user
// works.
void read_out(QWidget& window, const QString& text);

// Like `read_out`, for a screen reader that has just been switched on and does not know the program's windows
// yet. It may take half a minute until that reader listens.
void read_out_to_new_reader(const QString& text);

// Tells a screen reader what has the focus when the user comes back to a window: the browser only tells when
// the focus moves within the page.
void tell_place(QWidget& window);

}  // namespace kq
