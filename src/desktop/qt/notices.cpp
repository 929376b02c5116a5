#include "desktop/qt/notices.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <QDBusVariant>
#include <QGuiApplication>
#include <QProcess>
#include <QTimer>
#include <QWindow>

#include "base/build_info.h"
#include "base/translations.h"
#include "desktop/qt/activation.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/read_out.h"
#include "platform/desktop_session.h"

namespace kq {
namespace {

constexpr char service[] = "org.freedesktop.Notifications", object[] = "/org/freedesktop/Notifications";
// Plasma refuses a notification with the same text as the last one for a second, even if that one has been
// closed.
constexpr char too_soon[] = "org.freedesktop.Notifications.Error.ExcessNotificationGeneration";

// Desktops show an urgent notification until somebody closes it.
constexpr int time_to_read = 8000;  // milliseconds

QDBusMessage message(const char* method) {
    return QDBusMessage::createMethodCall(service, object, service, method);
}

}  // namespace

Notices::Notices() {
    auto bus = QDBusConnection::sessionBus();
    bus.connect(service, object, service, "ActivationToken", this, SLOT(take_activation(uint, QString)));
    bus.connect(service, object, service, "ActionInvoked", this, SLOT(click(uint, QString)));
    bus.connect(service, object, service, "NotificationClosed", this, SLOT(forget(uint, uint)));
    // A new notification service numbers its notifications from the start again. So close the old ones:
    // otherwise a click on a new notification could be taken for a click on an old one.
    auto* watcher = new QDBusServiceWatcher(service, bus, QDBusServiceWatcher::WatchForOwnerChange, this);
    connect(watcher, &QDBusServiceWatcher::serviceOwnerChanged, this, [this] {
        for (auto& [number, notice] : std::exchange(shown, {})) notice->close();
    });
}

void Notices::show(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise) {
    // Without a D-Bus connection, a call to the notification service would never return. So do not call it.
    if (!QDBusConnection::sessionBus().isConnected()) return otherwise();
    read_out_notice(notice->title() + ": " + notice->message());
    check_urgency([this, notice, otherwise](bool is_urgent) { send(notice, otherwise, is_urgent, true); });
}

// While a window fills the screen, GNOME and Plasma hold ordinary notifications back, even if it is our own
// window. They show urgent ones, but also to users who have turned on "Do not disturb".
void Notices::check_urgency(std::function<void(bool is_urgent)> act) {
    const auto* front = QGuiApplication::focusWindow();
    if (!front || !front->windowStates().testFlag(Qt::WindowFullScreen)) return act(false);
    if (qgetenv("XDG_CURRENT_DESKTOP") == "KDE") return ask_plasma(std::move(act));
    is_gnome() ? ask_gnome(std::move(act)) : act(false);
}

void Notices::ask_plasma(std::function<void(bool is_welcome)> act) {
    auto question = QDBusMessage::createMethodCall(service, object, "org.freedesktop.DBus.Properties", "Get");
    question << service << "Inhibited";
    auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question), this);
    connect(call, &QDBusPendingCallWatcher::finished, this, [call, act] {
        QDBusPendingReply<QDBusVariant> is_quiet = *call;
        call->deleteLater();
        act(is_quiet.isValid() && !is_quiet.value().variant().toBool());
    });
}

// GNOME has a setting for all programs, and one for each.
void Notices::ask_gnome(std::function<void(bool is_welcome)> act) {
    constexpr char question[] =
        "all=org.gnome.desktop.notifications; gsettings get $all show-banners;"
        "gsettings get $all.application:/org/gnome/desktop/notifications/application/$0/ show-banners";
    auto* shell = new QProcess(this);  // it always starts, so there is always an answer
    connect(shell, &QProcess::finished, this, [shell, act] {
        shell->deleteLater();
        act(shell->readAll() == "true\ntrue\n");
    });
    shell->start("sh", {"-c", question, text(program_identifier).replace('.', '-')});
}

void Notices::send(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise,
                   bool is_urgent, bool can_wait) {
    QVariantMap hints{{"desktop-entry", text(program_identifier)}};
    if (is_urgent) hints["urgency"] = QVariant::fromValue<uchar>(2);
    auto wanted = message("Notify");
    wanted << text(product_name) << 0U << text(program_identifier) << notice->title()
           << notice->message().toHtmlEscaped()
           // Xfce ignores an action without a label.
           << QStringList{"default", text(lookup_translation("common.open"))} << hints << -1;
    auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(wanted), this);
    connect(call, &QDBusPendingCallWatcher::finished, this, [=, this] {
        QDBusPendingReply<uint> number = *call;
        call->deleteLater();
        if (can_wait && number.error().name() == too_soon) return send_later(notice, otherwise, is_urgent);
        number.isValid() ? follow(number.value(), notice, is_urgent) : otherwise();
    });
}

void Notices::send_later(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise,
                         bool is_urgent) {
    auto is_closed = std::make_shared<bool>(false);
    connect(notice.get(), &QWebEngineNotification::closed, this, [is_closed] { *is_closed = true; });
    notice->show();  // the page can only close what is shown
    QTimer::singleShot(1000, this, [=, this] {
        if (!*is_closed) send(notice, otherwise, is_urgent, false);
    });
}

void Notices::follow(uint number, std::shared_ptr<QWebEngineNotification> notice, bool is_urgent) {
    auto close = [this, number] {
        if (shown.contains(number))
            QDBusConnection::sessionBus().send(message("CloseNotification") << number);
    };
    connect(notice.get(), &QWebEngineNotification::closed, this, close);
    if (is_urgent) QTimer::singleShot(time_to_read, notice.get(), close);
    notice->show();
    shown[number] = std::move(notice);
}

void Notices::take_activation(uint number, const QString& token) {
    if (!shown.contains(number)) return;
    use_activation(token.toStdString());
    has_activation = true;
}

void Notices::click(uint number, const QString&) {
    auto found = shown.find(number);
    if (found == shown.end()) return;
    if (!std::exchange(has_activation, false)) expect_window();
    found->second->click();
}

void Notices::forget(uint number, uint) {
    if (auto notice = shown.extract(number)) notice.mapped()->close();
}

}  // namespace kq
