#pragma once

#include <QObject>
#include <QWebEngineNotification>
#include <functional>
#include <map>
#include <memory>

namespace kq {

// Lets the desktop show the notifications of pages. Main thread.
class Notices : public QObject {
    Q_OBJECT
  public:
    Notices();

    // `otherwise` is called if the desktop shows no notifications.
    void show(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise);

  private Q_SLOTS:
    void take_activation(uint number, const QString& token);
    void click(uint number, const QString& action);
    void forget(uint number, uint reason);

  private:
    void follow(uint number, std::shared_ptr<QWebEngineNotification> notice);

    bool has_activation = false;  // the desktop gave a token for the next click
    std::map<uint, std::shared_ptr<QWebEngineNotification>> shown;  // by the number that the desktop gave
};

}  // namespace kq
