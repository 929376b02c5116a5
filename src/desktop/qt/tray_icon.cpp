#include "desktop/qt/tray_icon.h"

#include <xcb/xcb.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QGuiApplication>
#include <QTimer>
#include <cstdlib>

#include "desktop/qt/conversions.h"
#include "desktop/qt/menus.h"

namespace kq {
namespace {

bool has_embedding_panel() {
    auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11) return false;
    xcb_connection_t* connection = x11->connection();
    static const xcb_atom_t selection = [&] {
        constexpr std::string_view name = "_NET_SYSTEM_TRAY_S0";
        auto* reply = xcb_intern_atom_reply(
            connection, xcb_intern_atom(connection, 0, name.size(), name.data()), nullptr);
        xcb_atom_t atom = reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
        std::free(reply);
        return atom;
    }();
    auto* reply =
        xcb_get_selection_owner_reply(connection, xcb_get_selection_owner(connection, selection), nullptr);
    bool is_owned = reply && reply->owner != XCB_NONE;
    std::free(reply);
    return is_owned;
}

// Finds out whether the screen is locked. While it is locked, some desktops remove the tray icons of all
// programs.
void find_lock(std::function<void(bool is_locked)> answer) {
    auto bus = QDBusConnection::systemBus();
    if (!bus.isConnected()) return answer(false);
    auto message =
        QDBusMessage::createMethodCall("org.freedesktop.login1", "/org/freedesktop/login1/session/auto",
                                       "org.freedesktop.DBus.Properties", "Get");
    message << "org.freedesktop.login1.Session" << "LockedHint";
    message.setAutoStartService(false);
    auto* call = new QDBusPendingCallWatcher(bus.asyncCall(message, 2000));
    QObject::connect(call, &QDBusPendingCallWatcher::finished, [answer, call] {
        QDBusPendingReply<QDBusVariant> reply = *call;
        call->deleteLater();
        answer(reply.isValid() && reply.value().variant().toBool());
    });
}

}  // namespace

// Finds out whether the desktop's panel has started, and which tray protocol it supports. Qt itself checks
// only once whether the panel supports the newer protocol. So it must not check before the panel has started.
void TrayIcon::find_panel(std::function<void(std::optional<Protocol>)> answer) {
    auto use_older = [answer] {
        answer(has_embedding_panel() ? std::optional(Protocol::embedding) : std::nullopt);
    };
    auto bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) return use_older();
    auto message = QDBusMessage::createMethodCall("org.kde.StatusNotifierWatcher", "/StatusNotifierWatcher",
                                                  "org.freedesktop.DBus.Properties", "Get");
    message << "org.kde.StatusNotifierWatcher" << "IsStatusNotifierHostRegistered";
    message.setAutoStartService(false);
    auto* call = new QDBusPendingCallWatcher(bus.asyncCall(message, 2000));
    QObject::connect(call, &QDBusPendingCallWatcher::finished, [answer, use_older, call] {
        QDBusPendingReply<QDBusVariant> reply = *call;
        call->deleteLater();
        const bool is_slow = reply.isError() && reply.error().type() == QDBusError::NoReply;
        if (is_slow ? spoken == Protocol::status_notifier
                    : reply.isValid() && reply.value().variant().toBool())
            answer(Protocol::status_notifier);
        else
            use_older();
    });
}

void TrayIcon::show(Tray wanted, std::function<void(bool)> answer) {
    find_panel([this, wanted = std::move(wanted), answer = std::move(answer),
                still_wanted = std::weak_ptr(wish)](std::optional<Protocol> panel) {
        if (still_wanted.expired()) return answer(false);
        if (panel == Protocol::status_notifier && spoken == Protocol::embedding && has_embedding_panel())
            panel = spoken;
        if (!panel && parts)
            return find_lock([this, answer, still_wanted](bool is_locked) {
                if (!is_locked && !still_wanted.expired()) parts.reset();
                answer(is_locked);
            });
        if (!panel || (spoken && panel != spoken)) {
            parts.reset();
            return answer(false);
        }
        spoken = panel;
        if (!parts) make_parts();
        update(wanted);
        answer(true);
    });
}

bool TrayIcon::show_message(const QString& title, const QString& text, std::function<void()> clicked) {
    if (!parts || spoken != Protocol::embedding) return false;
    parts->message_clicked = std::move(clicked);
    parts->icon.showMessage(title, text, parts->icon.icon());
    return true;
}

void TrayIcon::make_parts() {
    parts = std::make_unique<Parts>();
    parts->icon.setContextMenu(&parts->menu);
    QObject::connect(&parts->menu, &QMenu::aboutToShow, &parts->menu,
                     [this] { dress_menu(parts->menu, colours()); });
    QObject::connect(&parts->icon, &QSystemTrayIcon::messageClicked, [this] {
        if (auto clicked = std::exchange(parts->message_clicked, nullptr)) clicked();
    });
    // Change the entries only after the menu has closed and reported the user's choice. Otherwise they could
    // change under the pointer.
    QObject::connect(
        &parts->menu, &QMenu::aboutToHide, &parts->menu, [this] { fill(); }, Qt::QueuedConnection);
    QObject::connect(
        &parts->icon, &QSystemTrayIcon::activated, [this](QSystemTrayIcon::ActivationReason reason) {
            // The newer tray protocol reports a double click like a single click. So with this protocol every
            // click counts as a double click.
            bool is_double = reason == QSystemTrayIcon::DoubleClick ||
                             (reason == QSystemTrayIcon::Trigger && spoken == Protocol::status_notifier);
            if (is_double)
                tell({TrayEvent::Kind::double_clicked, ""});
            else if (reason == QSystemTrayIcon::Trigger)
                tell({TrayEvent::Kind::clicked, ""});
        });
}

void TrayIcon::update(const Tray& wanted) {
    Tray before = std::exchange(parts->shown, wanted);
    if (wanted.icon_png != before.icon_png) parts->icon.setIcon(picture(wanted.icon_png));
    if (wanted.tooltip != before.tooltip) parts->icon.setToolTip(text(wanted.tooltip));
    if (wanted.menu != before.menu && !parts->menu.isVisible()) fill();
    if (!parts->icon.isVisible()) parts->icon.show();
}

void TrayIcon::fill() {
    parts->menu.clear();
    fill_menu(parts->menu, parts->shown.menu,
              [this](std::string id) { tell({TrayEvent::Kind::item_chosen, std::move(id)}); });
}

}  // namespace kq
