#pragma once

#include <QCursor>
#include <QMouseEvent>
#include <QWidget>
#include <optional>

namespace kq {

// The edges by which the user resizes a window that has no native frame. They lie over its page.
class WindowEdges {
  public:
    explicit WindowEdges(QWidget* window) : window(window) {}

    // Handles a mouse event over `page`, a widget in the window. Returns true if the page must not get the
    // event.
    bool take(QWidget* page, const QMouseEvent& event);

  private:
    QWidget* const window;
    std::optional<QCursor> cursor_of_page;  // while the pointer is on an edge
};

}  // namespace kq
