#include "desktop/qt/screen_reader_watch.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QMessageBox>

#include "base/build_info.h"
#include "base/translations.h"
#include "desktop/qt/conversions.h"
#include "desktop/qt/read_out.h"

namespace kq {
namespace {

constexpr char service[] = "org.a11y.Bus", object[] = "/org/a11y/bus", status[] = "org.a11y.Status",
               properties[] = "org.freedesktop.DBus.Properties";
constexpr char engine_switch[] = "QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY";
constexpr int patience = 500;  // milliseconds

// Whether a screen reader is running, as the desktop's accessibility service reports it. Some screen readers
// set the property "IsEnabled", and some desktops set "ScreenReaderEnabled".
bool is_on(const QVariantMap& now) {
    return now.value("IsEnabled").toBool() || now.value("ScreenReaderEnabled").toBool();
}

}  // namespace

bool tells_screen_readers() {
    return qEnvironmentVariableIsSet(engine_switch);
}

ScreenReaderWatch::ScreenReaderWatch() {
    auto bus = QDBusConnection::sessionBus();
    auto question = QDBusMessage::createMethodCall(service, object, properties, "GetAll") << status;
    question.setAutoStartService(false);  // a running screen reader has already started the service
    auto answer = bus.call(question, QDBus::Block, patience).arguments();
    is_told = !answer.isEmpty() && is_on(qdbus_cast<QVariantMap>(answer.first()));
    if (is_told) qputenv(engine_switch, "1");
    bus.connect(service, object, properties, "PropertiesChanged", this, SLOT(change(QString, QVariantMap)));
}

void ScreenReaderWatch::change(const QString& interface, const QVariantMap& now) {
    if (is_told || interface != status || !is_on(now)) return;
    is_told = true;
    const QString news = text(lookup_translation("start.screenReader"));
    auto* message = new QMessageBox(QMessageBox::Information, text(product_name), news);
    message->setAttribute(Qt::WA_DeleteOnClose);
    message->show();
    // a screen reader that has just started does not know this window yet, so the program itself speaks the
    // text
    read_out_to_new_reader(news);
}

}  // namespace kq
