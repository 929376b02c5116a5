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
    std::size_t position = 0;  // so much has been handed over
};

// An event as the pages get it.
struct PageEvent {
    std::string channel;
    QString record;  // {channel, args}
};
PageEvent page_event(std::string channel, Json args);

// Where a pop-out begins. Only our pages know it, else frames from elsewhere could have windows of ours, and
// what they write into an empty one ends the program in the browser.
const QString& popout_address();

// What makes window.kq, from Qt's own script and ours. Our pages load it as bridge.js: of scripts that it is
// to run in a page by itself, the browser loses those of whichever page comes next after one has died.
QByteArray page_bridge_script(const QString& popouts = {});

// What the page of one window can reach of the program: the door of its world. It exists in the main frame
// only, and asks at every call, answer and event whether the page is still from where it should be.
class PageBridge : public QObject {
    Q_OBJECT
  public:
    PageBridge(QWebEnginePage* page, PageWorld world, Runtime& runtime);

    void name(std::string window, std::string route);  // tells the page whose it is

    // An event, if its world hears it; those that come before the page listens wait for it. It gets them in
    // bundles, each once it has taken the last, so that it finds time for the user. Until then `backlog` is
    // held: it tells how far the pages are behind.
    void deliver(const PageEvent& event, const std::shared_ptr<void>& backlog);

    // `file` names the member of the payload that is a file, sent before; empty = none.
    Q_INVOKABLE void request(const QString& id, const QString& channel, const QString& payload,
                             const QString& file);
    Q_INVOKABLE void command(const QString& id, const QString& name, const QString& arguments,
                             const QString& file);
    Q_INVOKABLE void begin();  // a new page is there: what the one before has begun is forgotten
    Q_INVOKABLE void listen();
    Q_INVOKABLE void took_events();
    Q_INVOKABLE void has_drawn() { drawn(); }  // what the page has to show is there

    Q_INVOKABLE void read_out(const QString& text);  // by a screen reader, if one runs

    // The browser tells the page that a key was for an accent, but not for which.
    QString accent;
    Q_INVOKABLE QString last_accent() const { return accent; }

    // While `on`, the user's wish to close the window only causes `closes`, and the page closes it. It has to
    // confirm at once that it has heard of it.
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
    void happened(const QString& records);  // a list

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
    std::deque<Event> events;                              // that the page has not got yet
    std::vector<Event> under_way;                          // that it has not taken yet
    qsizetype waiting_text = 0;                            // of `events`
    QTimer late;                                           // runs while the page has yet to take some
    bool hangs = false;                                    // nobody waits for the page: it has been late
    std::map<QString, TravellingFile> incoming, outgoing;  // by call
};

}  // namespace kq
