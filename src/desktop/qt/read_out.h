#pragma once

#include <QWidget>

namespace kq {

// If a screen reader is running, it reads this text out. Use this for news in a part of the window that does
// not have the focus.
void read_out(QWidget& window, const QString& text);

// Reads out a notification of the desktop where the screen reader does not do this itself.
void read_out_notice(const QString& text);

// Like `read_out`, but for a screen reader that the user has just switched on. It does not know the program's
// windows yet, and may need half a minute until it listens.
void read_out_to_new_reader(const QString& text);

// Call this when the user comes back to a window, so that a screen reader names the focused element. The
// browser reports the focus only when it moves within the page.
void report_focus(QWidget& window);

}  // namespace kq
