#pragma once

#include <QObject>

namespace kq {

bool tells_screen_readers();  // whether the browser tells screen readers of our pages

// The browser tells screen readers of its pages only if it was started that way, and then a scrolling
// conversation costs a third more. So it is started that way only if a screen reader runs. If one starts
// later, the user is told to restart the program.
class ScreenReader : public QObject {
    Q_OBJECT

  public:
    ScreenReader();  // make it before the browser starts

  private Q_SLOTS:
    void change(const QString& interface, const QVariantMap& now);

  private:
    bool is_told = false;
};

}  // namespace kq
