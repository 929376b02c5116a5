#pragma once

#include <QObject>
#include <QWebEngineNotification>
#include <functional>
#include <map>
#include <memory>

namespace kq {

// What pages tell somebody who does not see them, shown by the desktop. Main thread.
class Notices : public QObject {
    Q_OBJECT
  public:
    Notices();

    // `otherwise` where the desktop shows none.
    void show(std::shared_ptr<QWebEngineNotification> notice, std::function<void()> otherwise);

  private Q_SLOTS:
    void take_activation(uint number, const QString& token);
    void click(uint number, const QString& action);
    void forget(uint number, uint reason);

  private:
    void follow(uint number, std::shared_ptr<QWebEngineNotification> notice);

    bool has_activation = false;                                    // for the click that comes next
    std::map<uint, std::shared_ptr<QWebEngineNotification>> shown;  // by the desktop's number
};

}  // namespace kq
