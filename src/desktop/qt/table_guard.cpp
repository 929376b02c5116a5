#include "desktop/qt/table_guard.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>

namespace kq {
namespace {

constexpr char place[] = "/org/a11y/atspi/accessible";

// Answers screen readers that ask how many rows or columns a table cell spans, because Qt could crash. Passes
// all other requests on to Qt.
class TableGuard : public QDBusVirtualObject {
  public:
    explicit TableGuard(QDBusVirtualObject* qt) : QDBusVirtualObject(qApp), qt(qt) {}

    QString introspect(const QString& path) const override { return qt->introspect(path); }

    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        bool is_extent = message.member() == "GetRowExtentAt" || message.member() == "GetColumnExtentAt";
        if (!is_extent) return qt->handleMessage(message, bus);
        return bus.send(message.createReply(1));  // each cell in our tables spans one row and one column
    }

  private:
    QDBusVirtualObject* qt;
};

}  // namespace

void guard_tables() {
    static bool is_done = false;
    QDBusConnection bus("a11y");  // the connection that Qt uses for screen readers
    auto* qt = dynamic_cast<QDBusVirtualObject*>(bus.objectRegisteredAt(place));
    if (is_done || !qt) return;
    bus.unregisterObject(place, QDBusConnection::UnregisterTree);
    is_done = bus.registerVirtualObject(place, new TableGuard(qt), QDBusConnection::SubPath);
}

}  // namespace kq
