#include "desktop/qt/read_out.h"

#include <QAccessible>
#include <QCoreApplication>
#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QProcess>
#include <QTimer>
#include <functional>

namespace kq {
namespace {

constexpr char registry[] = "org.a11y.atspi.Registry", object[] = "/org/a11y/atspi/registry";
constexpr qsizetype most_waiting = 5;  // waiting texts; the oldest ones are dropped
constexpr qsizetype longest = 5000;    // characters of up to 3 bytes each
constexpr int looks_for_new_reader = 20;
constexpr std::chrono::milliseconds between_looks{1500};

// Whether a screen reader is running. `answer` lists the events that programs have requested from the
// desktop's accessibility service. Only a running screen reader requests events of documents. The service
// itself proves nothing, because it often stays on after the screen reader has ended.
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

// Speaks texts with the desktop's speech service, one after the other. Screen readers use the same service.
// If the screen reader speaks meanwhile, as it does after each key, the current text is cut off.
class Voice : public QObject {
  public:
    explicit Voice(QObject* parent) : QObject(parent) {
        // the speech command prints all texts that it speaks, and nobody needs that output
        speaker.setStandardOutputFile(QProcess::nullDevice());
        connect(&speaker, &QProcess::finished, this, &Voice::say_next);
        // If the speech service ends, the speech command waits for ever. So it is killed after a timeout.
        patience.setSingleShot(true);
        connect(&patience, &QTimer::timeout, &speaker, &QProcess::kill);
    }

    void say(const QString& text) {
        look_for_reader([this, text](bool is_there) {
            if (is_there) add(text);
        });
    }

    // Speaks a text after the user has switched on a screen reader. The screen reader needs some seconds to
    // start, and its own first words would cut off the text. So this function waits until the screen reader
    // runs, and then a little longer.
    void say_to_new_reader(const QString& text, int looks = looks_for_new_reader) {
        QTimer::singleShot(between_looks, this, [this, text, looks] {
            look_for_reader([this, text, looks](bool is_there) {
                if (is_there)
                    QTimer::singleShot(between_looks, this, [this, text] { add(text); });
                else if (looks > 1)
                    say_to_new_reader(text, looks - 1);
            });
        });
    }

  private:
    void ask(const QDBusConnection& bus, const QDBusMessage& question, auto answered) {
        auto* call = new QDBusPendingCallWatcher(bus.asyncCall(question), this);
        connect(call, &QDBusPendingCallWatcher::finished, this, [call, answered] {
            call->deleteLater();
            answered(call->reply());
        });
    }

    // Asks on the D-Bus of the screen readers. Qt connects to that bus only after a screen reader has
    // started, so this function opens its own connection.
    void look_for_reader(std::function<void(bool)> found) {
        auto where =
            QDBusMessage::createMethodCall("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress");
        ask(QDBusConnection::sessionBus(), where, [this, found](const QDBusMessage& answer) {
            const auto address = answer.arguments().value(0).toString();
            if (answer.type() != QDBusMessage::ReplyMessage || address.isEmpty()) return found(false);
            auto who = QDBusMessage::createMethodCall(registry, object, registry, "GetRegisteredEvents");
            ask(QDBusConnection::connectToBus(address, address), who,
                [found](const QDBusMessage& wishes) { found(has_reader(wishes)); });
        });
    }

    void add(const QString& text) {
        waiting.append(text);
        if (waiting.size() > most_waiting) waiting.removeFirst();
        if (speaker.state() == QProcess::NotRunning) say_next();
    }

    // The text may be a private message. All users of this computer can read a command's arguments, so the
    // text is passed through standard input. The speech command treats a line that begins with "!-!" as an
    // instruction. It also splits lines of more than 16 KB, and checks each part. So the text is short and
    // begins with a space.
    void say_next() {
        if (waiting.isEmpty()) return;
        const auto text = waiting.takeFirst().simplified().left(longest);
        patience.start(5000 + 200 * int(text.size()));  // enough time for a slow voice
        speaker.start("spd-say", {"--wait", "--pipe-mode", "--priority", "text"});
        speaker.write(" " + text.toUtf8());
        speaker.closeWriteChannel();
    }

    QStringList waiting;
    QProcess speaker;
    QTimer patience;
};

Voice& voice() {
    static auto* only_one = new Voice(qApp);
    return *only_one;
}

}  // namespace

void report_focus(QWidget& window) {
    auto* view = QAccessible::queryAccessibleInterface(&window);
    auto* place = view ? view->focusChild() : nullptr;
    if (!place || place == view || place->role() == QAccessible::WebDocument) return;
    QAccessibleEvent news(place, QAccessible::Focus);
    QAccessible::updateAccessibility(&news);
}

void read_out([[maybe_unused]] QWidget& window, const QString& text) {
#if QT_VERSION >= QT_VERSION_CHECK(6, 8, 0)
    QAccessibleAnnouncementEvent news(&window, text);
    QAccessible::updateAccessibility(&news);
#else  // before 6.8, Qt cannot pass a text to the screen reader
    voice().say(text);
#endif
}

void read_out_notice([[maybe_unused]] const QString& text) {
#if QT_VERSION < QT_VERSION_CHECK(6, 8, 0)
    // The screen reader of Debian 12 does not know Xfce's notifications.
    if (qgetenv("XDG_CURRENT_DESKTOP") == "XFCE") voice().say(text);
#endif
}

void read_out_to_new_reader(const QString& text) {
    voice().say_to_new_reader(text);
}

}  // namespace kq
