#include "desktop/qt/awake.h"

#include <qtestsupport_core.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusVirtualObject>

#include "platform/own_bus.h"

namespace kq {
namespace {

// Replaces GNOME's idle monitor and its session manager, which never answers.
class Gnome : public QDBusVirtualObject {
  public:
    qulonglong idle_time = 0;
    QString asker;    // who has asked the computer to stay awake
    QString watcher;  // who wants to know when the user returns

  private:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& request, const QDBusConnection& connection) override {
        if (request.member() == "GetIdletime") connection.send(request.createReply(idle_time));
        if (request.member() == "AddUserActiveWatch") watcher = request.service();
        if (request.member() == "Inhibit") {
            asker = request.service();
            idle_time = 0;  // like GNOME
        }
        return true;
    }
};

TEST(Awake, GnomeIsAskedOnlyWhileNobodyTouchesTheComputerEvenIfItDoesNotAnswer) {
    OwnBus bus;
    ::setenv("XDG_CURRENT_DESKTOP", "GNOME", true);
    int count = 0;
    QCoreApplication application(count, nullptr);
    Gnome gnome;
    auto desktop = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "desktop");
    desktop.registerVirtualObject("/org/gnome", &gnome, QDBusConnection::SubPath);
    for (auto service : {"org.gnome.SessionManager", "org.gnome.Mutter.IdleMonitor"})
        ASSERT_TRUE(desktop.registerService(service));
    // The desktop forgets a request as soon as its connection is closed.
    auto is_asked = [&] { return desktop.interface()->isServiceRegistered(gnome.asker).value(); };
    auto is_not_asked = [&] { return !is_asked(); };
    Awake awake;
    awake.keep(true);
    gnome.idle_time = 240'000;
    ASSERT_TRUE(QTest::qWaitFor(is_asked));
    EXPECT_FALSE(QTest::qWaitFor(is_not_asked, 1500)) << "nobody has returned";
    desktop.send(QDBusMessage::createTargetedSignal(gnome.watcher, "/org/gnome/Mutter/IdleMonitor/Core",
                                                    "org.gnome.Mutter.IdleMonitor", "WatchFired")
                 << 1u);
    EXPECT_TRUE(QTest::qWaitFor(is_not_asked));
    gnome.idle_time = 240'000;
    EXPECT_TRUE(QTest::qWaitFor(is_asked));
    awake.keep(false);
    EXPECT_TRUE(QTest::qWaitFor(is_not_asked));
}

}  // namespace
}  // namespace kq
