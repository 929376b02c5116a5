#pragma once

#include <QObject>
#include <QTimer>
#include <QWebEnginePage>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// A member of a payload or an answer that is a file.
struct TravellingFile {
    QString member;
    std::vector<std::uint8_t> bytes;
    std::size_t position = 0;  // how many bytes have been handed over
};

// An event as the pages get it.
struct PageEvent {
    std::string channel;
    QString record;  // JSON: {channel, args}
};
PageEvent page_event(std::string channel, Json args);

// The address with which pages open a pop-out. Only our pages know it. Otherwise frames from elsewhere could
// have windows of ours, and what they write into an empty one makes the browser end the program.
const QString& popout_address();

// The script that makes `window.kq`, from Qt's own script and ours. Our pages load it as bridge.js. The
// browser could also run it in each page by itself, but after a page has died, it forgets such scripts for
// the next page.
QByteArray page_bridge_script(const QString& popouts = {});

// Connects the page of one window to the program, by the door of its world. It exists only in the page's main
// frame, and checks at every call, answer and event whether the page is still from the right origin.
class PageBridge : public QObject {
    Q_OBJECT
  public:
    PageBridge(QWebEnginePage* page, PageWorld world, Runtime& runtime);

    void name(std::string window, std::string route);  // tells the page which window it belongs to

    // Sends an event to the page, if its world hears it. Events that come before the page listens wait for
    // it. The page gets events in batches, each after it has processed the last one, so that it has time for
    // the user. Until the page has processed the event, `backlog` is held: it tells how far the pages are
    // behind.
    void deliver(const PageEvent& event, const std::shared_ptr<void>& backlog);

    // `file` names the member of the payload that is a file, sent before; empty = none.
    Q_INVOKABLE void request(const QString& id, const QString& channel, const QString& payload,
                             const QString& file);
    Q_INVOKABLE void command(const QString& id, const QString& name, const QString& arguments,
                             const QString& file);
    Q_INVOKABLE void begin();  // a new page is there: what the one before has begun is forgotten
    Q_INVOKABLE void listen();
    Q_INVOKABLE void took_events();
    Q_INVOKABLE void has_drawn() { drawn(); }  // the page has drawn all that it has to show

    Q_INVOKABLE void read_out(const QString& text);  // by a screen reader, if one runs

    // The browser tells the page that a dead key was pressed, but not for which accent.
    QString accent;
    Q_INVOKABLE QString last_accent() const { return accent; }

    // While `on`, a click on "close" does not close the window: the signal `closes` tells the page, and the
    // page closes the window. The page must confirm at once that it has heard of the click.
    Q_INVOKABLE void hold_window(bool on) { holds_window(on); }
    Q_INVOKABLE void closes_itself() { took_closing(); }

    // A file may be larger than any text that a page can take: it travels beside the call that it belongs to,
    // in pieces (base64), and the page sets the pace.
    Q_INVOKABLE void send_piece(const QString& id, const QString& piece);
    Q_INVOKABLE QString next_piece(const QString& id);  // empty = that was all

  Q_SIGNALS:
    void begun();
    void named(const QString& window, const QString& route);
    void drawn();
    void reads_out(const QString& text);
    void holds_window(bool on);
    void closes();
    void took_closing();
    void answered(const QString& id, bool ok, const QString& text, const QString& file);
    void happened(const QString& records);  // a list of events

  private:
    struct Event {
        QString record;
        std::shared_ptr<void> backlog;
    };
    bool is_at_home() const;
    void call(decltype(PageDoor::request) PageDoor::* way, const QString& id, const QString& name,
              const QString& value, const QString& file);
    void pass_on_events();
    Event take_first();
    void hold_nobody_up();

    QWebEnginePage* page;
    std::string window, route;
    const PageWorld world;
    Runtime& runtime;
    bool listening = false;
    std::deque<Event> events;      // not sent to the page yet
    std::vector<Event> under_way;  // sent, but not processed by the page yet
    qsizetype waiting_text = 0;    // of `events`
    QTimer late;                   // runs while the page processes events
    bool hangs = false;            // the page was too late, and nobody waits for it any more
    std::map<QString, TravellingFile> incoming, outgoing;  // files on their way, by call
};

}  // namespace kq
