#pragma once

#include <QObject>
#include <QWebEngineNotification>
#include <functional>
#include <map>
#include <memory>

namespace kq {

// Shows the notifications of pages with the desktop's notification service. Main thread.
class Notices : public QObject {
    Q_OBJECT
  public:
    Notices();

    // `otherwise` is called if the desktop cannot show the notification.
    void show(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise);

  private Q_SLOTS:
    void take_activation(uint number, const QString& token);
    void click(uint number, const QString& action);
    void forget(uint number, uint reason);

  private:
    // Calls `act`, and tells it whether the desktop would only show an urgent notification now.
    void check_urgency(std::function<void(bool is_urgent)> act);
    // These tell whether the user wants to see our notifications now.
    void ask_plasma(std::function<void(bool is_welcome)> act);
    void ask_gnome(std::function<void(bool is_welcome)> act);
    // If `can_wait` is true, a notification that the desktop refuses because it comes too soon is sent again.
    void send(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise, bool is_urgent,
              bool can_wait);
    void send_later(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise,
                    bool is_urgent);
    void follow(uint number, std::shared_ptr<QWebEngineNotification> notice, bool is_urgent);

    bool has_activation = false;  // the desktop has sent an activation token for the next click
    // the notifications on the screen, by the number that the notification service has given them
    std::map<uint, std::shared_ptr<QWebEngineNotification>> shown;
};

}  // namespace kq
