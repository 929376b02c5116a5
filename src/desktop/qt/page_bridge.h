#pragma once

#include <QObject>
#include <QStringList>
#include <QWebEnginePage>
#include <cstdint>
#include <map>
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

// What one page of ours can reach of the program. It exists on our own pages only, in their main frame only,
// and asks at every call, answer and event whether the page still shows what is ours.
class PageBridge : public QObject {
    Q_OBJECT
  public:
    PageBridge(QWebEnginePage* page, std::string window, Runtime& runtime, const DesktopCallbacks& callbacks);

    void deliver(const QString& record);  // an event; those that come before the page listens wait for it

    // `file` names the member of the payload that is a file, sent before; empty = none.
    Q_INVOKABLE void request(const QString& id, const QString& channel, const QString& payload,
                             const QString& file);
    Q_INVOKABLE void command(const QString& id, const QString& name, const QString& arguments,
                             const QString& file);
    Q_INVOKABLE void begin();  // a new page is there: what the one before has begun is forgotten
    Q_INVOKABLE void listen();

    // A file may be larger than any text that a page can take: it travels beside the call that it belongs to,
    // in pieces (base64), and the page sets the pace.
    Q_INVOKABLE void send_piece(const QString& id, const QString& piece);
    Q_INVOKABLE QString next_piece(const QString& id);  // empty = that was all

  Q_SIGNALS:
    void answered(const QString& id, bool ok, const QString& text, const QString& file);
    void happened(const QString& record);

  private:
    using Door = std::function<void(std::string, std::string, Json, DesktopCallbacks::Answer)>;
    bool shows_our_page() const;
    void call(const Door& door, const QString& id, const QString& name, const QString& value,
              const QString& file);

    QWebEnginePage* page;
    std::string window;
    Runtime& runtime;
    const DesktopCallbacks& callbacks;
    bool listening = false;
    QStringList early;
    std::map<QString, TravellingFile> incoming, outgoing;  // by call
};

}  // namespace kq
