#include "desktop/qt/read_out.h"

#include <QAccessible>

void kq::tell_place(QWidget& window) {
    auto* view = QAccessible::queryAccessibleInterface(&window);
    auto* place = view ? view->focusChild() : nullptr;
    if (!place || place == view || place->role() == QAccessible::WebDocument) return;
    QAccessibleEvent news(place, QAccessible::Focus);
    QAccessible::updateAccessibility(&news);
}

#if QT_VERSION >= QT_VERSION_CHECK(6, 8, 0)

void kq::read_out(QWidget& window, const QString& text) {
    QAccessibleAnnouncementEvent news(&window, text);
    QAccessible::updateAccessibility(&news);
}

#else  // Qt has no words for it yet: the voice of the desktop says it, as it does for screen readers.

#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QProcess>
#include <QTimer>

namespace kq {
namespace {

constexpr char registry[] = "org.a11y.atspi.Registry", object[] = "/org/a11y/atspi/registry";
constexpr qsizetype most_waiting = 5;  // what is older is no news
constexpr qsizetype longest = 5000;    // letters, of up to 3 bytes

// Accessibility often stays switched on when the reader has gone: only one who reads pages is told of them.
bool has_reader(const QDBusMessage& answer) {
    if (answer.signature() != "a(ss)") return false;
    const auto wishes = answer.arguments().first().value<QDBusArgument>();
    bool found = false;
    for (wishes.beginArray(); !wishes.atEnd();) {
        QString listener, event;
        wishes.beginStructure();
        wishes >> listener >> event;
        wishes.endStructure();
        found |= event.startsWith("document:", Qt::CaseInsensitive);
    }
    return found;
}

// One text after the other. A reader that speaks meanwhile, as at each key, cuts off the one that is said.
class Voice : public QObject {
  public:
    explicit Voice(QObject* parent) : QObject(parent) {
        speaker.setStandardOutputFile(QProcess::nullDevice());  // it repeats all there
        connect(&speaker, &QProcess::finished, this, &Voice::say_next);
        // It waits for ever when the speech service ends meanwhile.
        patience.setSingleShot(true);
        connect(&patience, &QTimer::timeout, &speaker, &QProcess::kill);
    }

    void say(const QString& text) {
        QDBusConnection bus("a11y");  // Qt's own
        auto question = QDBusMessage::createMethodCall(registry, object, registry, "GetRegisteredEvents");
        auto* call = new QDBusPendingCallWatcher(bus.asyncCall(question), this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [this, call, text] {
            call->deleteLater();
            if (!has_reader(call->reply())) return;
            waiting.append(text);
            if (waiting.size() > most_waiting) waiting.removeFirst();
            if (speaker.state() == QProcess::NotRunning) say_next();
        });
    }

  private:
    // Not as an argument, which all users of this computer can read: it may be a private message. The speaker
    // takes lines, and parts of one that is longer than 16 KB, for orders when they begin with "!-!".
    void say_next() {
        if (waiting.isEmpty()) return;
        const auto text = waiting.takeFirst().simplified().left(longest);
        patience.start(5000 + 200 * int(text.size()));  // for a slow voice
        speaker.start("spd-say", {"--wait", "--pipe-mode", "--priority", "text"});
        speaker.write(" " + text.toUtf8());
        speaker.closeWriteChannel();
    }

    QStringList waiting;
    QProcess speaker;
    QTimer patience;
};

}  // namespace

void read_out(QWidget&, const QString& text) {
    static auto* voice = new Voice(qApp);
    voice->say(text);
}

}  // namespace kq

#endif
