#pragma once

#include <QCursor>
#include <QMouseEvent>
#include <QWidget>
#include <optional>

namespace kq {

// Lets the user resize a window without a native frame by its edges. These edges cover the border of the
// page.
class WindowEdges {
  public:
    explicit WindowEdges(QWidget* window) : window(window) {}

    // Handles a mouse event over `page`, a widget in the window. Returns true if the page must not get the
    // event.
    bool take(QWidget* page, const QMouseEvent& event);

  private:
    QWidget* const window;
    std::optional<QCursor> cursor_of_page;  // the page's own cursor, stored while the pointer is over an edge
};

}  // namespace kq
