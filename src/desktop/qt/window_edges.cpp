#include "desktop/qt/window_edges.h"

#include <QWindow>
#include <algorithm>
#include <utility>

namespace kq {
namespace {

constexpr int edge_width = 5;
constexpr int corner_width = 14;

Qt::Edges edges_at(QPoint point, QSize size) {
    int right = size.width() - 1 - point.x(), bottom = size.height() - 1 - point.y();
    bool on_edge = std::min({point.x(), point.y(), right, bottom}) < edge_width;
    if (!on_edge) return {};
    Qt::Edges edges;  // near a corner, the user resizes both edges at once
    if (point.x() < corner_width) edges |= Qt::LeftEdge;
    if (right < corner_width) edges |= Qt::RightEdge;
    if (point.y() < corner_width) edges |= Qt::TopEdge;
    if (bottom < corner_width) edges |= Qt::BottomEdge;
    return edges;
}

Qt::CursorShape cursor_for(Qt::Edges edges) {
    if (edges == (Qt::TopEdge | Qt::LeftEdge) || edges == (Qt::BottomEdge | Qt::RightEdge))
        return Qt::SizeFDiagCursor;
    if (edges == (Qt::TopEdge | Qt::RightEdge) || edges == (Qt::BottomEdge | Qt::LeftEdge))
        return Qt::SizeBDiagCursor;
    return edges & (Qt::TopEdge | Qt::BottomEdge) ? Qt::SizeVerCursor : Qt::SizeHorCursor;
}

}  // namespace

bool WindowEdges::take(QWidget* page, const QMouseEvent& event) {
    const Qt::Edges edges = edges_at(page->mapTo(window, event.position().toPoint()), window->size());
    if (event.type() == QEvent::MouseButtonPress) {
        if (!edges || event.button() != Qt::LeftButton) return false;
        window->windowHandle()->startSystemResize(edges);
        return true;
    }
    if (event.buttons() != Qt::NoButton) return false;
    if (edges) {
        if (!cursor_of_page) cursor_of_page = page->cursor();
        page->setCursor(cursor_for(edges));
        return true;
    }
    if (cursor_of_page) page->setCursor(*std::exchange(cursor_of_page, std::nullopt));
    return false;
}

}  // namespace kq
