#pragma once

#include <QObject>
#include <QStringList>
#include <QWebEnginePage>

#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// What one page of ours can reach of the program. It exists on our own pages only, in their main frame only,
// and asks at every call whether the page still shows what is ours.
class PageBridge : public QObject {
    Q_OBJECT
  public:
    PageBridge(QWebEnginePage* page, std::string window, Runtime& runtime, const DesktopCallbacks& callbacks);

    void deliver(const QString& record);  // an event; those that come before the page listens wait for it

    Q_INVOKABLE void request(const QString& id, const QString& channel, const QString& payload);
    Q_INVOKABLE void command(const QString& id, const QString& name, const QString& arguments);
    Q_INVOKABLE void listen();

  Q_SIGNALS:
    void answered(const QString& id, bool ok, const QString& text);
    void happened(const QString& record);

  private:
    using Door = std::function<void(std::string, std::string, Json, DesktopCallbacks::Answer)>;
    void call(const Door& door, const QString& id, const QString& name, const QString& value);

    QWebEnginePage* page;
    std::string window;
    Runtime& runtime;
    const DesktopCallbacks& callbacks;
    bool listening = false;
    QStringList early;
};

}  // namespace kq
