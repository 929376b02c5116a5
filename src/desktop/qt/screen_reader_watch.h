#pragma once

#include <QObject>

namespace kq {

bool tells_screen_readers();  // whether the browser sends our pages' content to screen readers

// The browser supports screen readers only if it was started with an option. That option makes scrolling in a
// conversation a third more expensive. So it is set only if a screen reader is running. If one starts later,
// the user is told to restart the program.
class ScreenReaderWatch : public QObject {
    Q_OBJECT

  public:
    ScreenReaderWatch();  // create this object before the browser starts

  private Q_SLOTS:
    void change(const QString& interface, const QVariantMap& now);

  private:
    bool is_told = false;
};

}  // namespace kq
