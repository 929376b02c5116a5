#include "desktop/qt/awake.h"

#include <qtestsupport_core.h>

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>

#include "platform/own_service.h"

namespace kq {
namespace {

// Replaces GNOME's session manager. It never answers.
class BusySessionManager : public OwnService {
  public:
    BusySessionManager()
        : OwnService("org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager",
                     methods, this) {}
    std::string asker() {
        std::lock_guard guard(lock);
        return last_asker;
    }

  private:
    static int inhibit(sd_bus_message* request, void* data, sd_bus_error*) {
        auto& self = *static_cast<BusySessionManager*>(data);
        std::lock_guard guard(self.lock);
        self.last_asker = sd_bus_message_get_sender(request);
        return 1;
    }
    static constexpr sd_bus_vtable methods[] = {
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("Inhibit", "susu", "u", inhibit, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};

    std::mutex lock;
    std::string last_asker;
};

TEST(Awake, GnomeIsAskedOnlyWhileTheScreenIsDarkEvenIfItDoesNotAnswer) {
    BusySessionManager gnome;
    ::setenv("XDG_CURRENT_DESKTOP", "GNOME", true);
    int count = 0;
    QCoreApplication application(count, nullptr);
    auto desktop = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "desktop");
    auto is_asked = [&] { return !gnome.asker().empty(); };
    auto make_dark = [&](bool is_dark) {
        desktop.send(
            QDBusMessage::createSignal("/org/gnome/ScreenSaver", "org.gnome.ScreenSaver", "ActiveChanged")
            << is_dark);
    };
    Awake awake;
    awake.keep(true);
    EXPECT_FALSE(QTest::qWaitFor(is_asked, 300));
    make_dark(true);
    ASSERT_TRUE(QTest::qWaitFor(is_asked));
    make_dark(false);
    // The desktop forgets a request as soon as its connection is closed.
    const auto asker = QString::fromStdString(gnome.asker());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !desktop.interface()->isServiceRegistered(asker); }));
}

}  // namespace
}  // namespace kq
