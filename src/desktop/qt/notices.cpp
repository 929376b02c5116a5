#include "desktop/qt/notices.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusServiceWatcher>
#include <QTimer>

#include "base/build_info.h"
#include "base/translations.h"
#include "desktop/qt/activation.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/read_out.h"

namespace kq {
namespace {

constexpr char service[] = "org.freedesktop.Notifications", object[] = "/org/freedesktop/Notifications";
// Plasma refuses a notification with the same text as the last one for a second, even if that one has been
// closed.
constexpr char too_soon[] = "org.freedesktop.Notifications.Error.ExcessNotificationGeneration";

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
    send(std::move(notice), std::move(otherwise), true);
}

void Notices::send(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise,
                   bool can_wait) {
    auto wanted = message("Notify");
    wanted << text(product_name) << 0U << text(program_identifier) << notice->title()
           << notice->message().toHtmlEscaped()
           // Xfce ignores an action without a label.
           << QStringList{"default", text(lookup_translation("common.open"))}
           << QVariantMap{{"desktop-entry", text(program_identifier)}} << -1;
    auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(wanted), this);
    connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, notice, otherwise, can_wait] {
        QDBusPendingReply<uint> number = *call;
        call->deleteLater();
        if (can_wait && number.error().name() == too_soon) return send_later(notice, otherwise);
        number.isValid() ? follow(number.value(), notice) : otherwise();
    });
}

void Notices::send_later(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise) {
    auto is_closed = std::make_shared<bool>(false);
    connect(notice.get(), &QWebEngineNotification::closed, this, [is_closed] { *is_closed = true; });
    notice->show();  // the page can only close what is shown
    QTimer::singleShot(1000, this, [this, notice, otherwise, is_closed] {
        if (!*is_closed) send(notice, otherwise, false);
    });
}

void Notices::follow(uint number, std::shared_ptr<QWebEngineNotification> notice) {
    connect(notice.get(), &QWebEngineNotification::closed, this, [this, number] {
        if (shown.contains(number))
            QDBusConnection::sessionBus().send(message("CloseNotification") << number);
    });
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
