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

// A file that belongs to a call or to its answer. `member` is the name of the JSON member that stands for the
// file.
struct TravellingFile {
    QString member;
    std::vector<std::uint8_t> bytes;
    std::size_t position = 0;  // how many bytes have been sent so far
};

// An event in the form in which pages receive it.
struct PageEvent {
    std::string channel;
    QString record;  // JSON: {channel, args}
};
PageEvent page_event(std::string channel, Json args);

// The URL that our pages pass to `window.open` to open a pop-out window. Frames from other sites do not know
// this URL, so they cannot open one. If such a frame wrote into the empty window, the browser would crash.
const QString& popout_address();

// Returns the script that creates `window.kq`, which combines Qt's own script and ours. Our pages load it as
// bridge.js. The browser could also insert it into each page, but forgets to do so after a page has crashed.
QByteArray page_bridge_script(const QString& popouts = {});

// Connects the page in a window to the program: passes on the page's calls, the answers to them, and the
// program's events. Frames inside the page are not connected. For each call, answer and event, this class
// checks that the window still shows a page from the allowed origin.
class PageBridge : public QObject {
    Q_OBJECT
  public:
    PageBridge(QWebEnginePage* page, PageWorld world, Runtime& runtime);

    void name(std::string window, std::string route);  // tells the page which window it belongs to

    // Sends an event to the page if the page may receive it. Events wait until the page listens, and are sent
    // in batches. The page gets the next batch only after it has processed the last one, so that it can also
    // react to the user. The program counts the event as unprocessed as long as a copy of `backlog` exists.
    // So this object keeps a copy until the page has processed the event.
    void deliver(const PageEvent& event, const std::shared_ptr<void>& backlog);

    // `file` is the name of the payload's member that is a file; empty = no file. The page has already sent
    // the content of that file with `send_piece`.
    Q_INVOKABLE void request(const QString& id, const QString& channel, const QString& payload,
                             const QString& file);
    Q_INVOKABLE void command(const QString& id, const QString& name, const QString& arguments,
                             const QString& file);
    Q_INVOKABLE void begin();  // a new page has begun, so the old page's calls are forgotten
    Q_INVOKABLE void listen();
    Q_INVOKABLE void took_events();
    Q_INVOKABLE void has_drawn() { drawn(); }  // the page has drawn its whole content

    Q_INVOKABLE void read_out(const QString& text);  // a running screen reader reads this text out

    // The accent of the dead key that the user pressed last. The browser only tells the page that a dead key
    // was pressed, but not which one.
    QString accent;
    Q_INVOKABLE QString last_accent() const { return accent; }

    // If `on` is true, a click on "close" does not close the window. Instead, the page gets the signal
    // `closes`. It must call `closes_itself` at once, and later close the window itself.
    Q_INVOKABLE void hold_window(bool on) { holds_window(on); }
    Q_INVOKABLE void closes_itself() { took_closing(); }

    // A file may be larger than the largest text that a page can receive. So it is sent separately from its
    // call, in pieces in base64. The page requests each piece.
    Q_INVOKABLE void send_piece(const QString& id, const QString& piece);
    Q_INVOKABLE QString next_piece(const QString& id);  // empty = no more pieces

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
    bool is_on_own_origin() const;
    void call(decltype(PageDoor::request) PageDoor::* way, const QString& id, const QString& name,
              const QString& value, const QString& file);
    void pass_on_events();
    Event take_first();
    void stop_waiting_for_page();

    QWebEnginePage* page;
    std::string window, route;
    const PageWorld world;
    Runtime& runtime;
    bool listening = false;
    std::deque<Event> events;      // not sent to the page yet
    std::vector<Event> under_way;  // sent, but not processed by the page yet
    qsizetype waiting_text = 0;    // length of the text in `events`
    QTimer late;                   // timeout for the page to process its events
    bool hangs = false;            // the page took too long, so the program no longer waits for it
    // files that are being sent in pieces, by the id of their call
    std::map<QString, TravellingFile> incoming, outgoing;
};

}  // namespace kq
