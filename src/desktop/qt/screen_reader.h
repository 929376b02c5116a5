#pragma once

#include <QObject>

namespace kq {

bool tells_screen_readers();  // of our pages

// The browser tells screen readers of its pages only when it has started so, and then a scrolling
// conversation costs everybody a third more. So it does where somebody listens; whoever begins later learns
// that the program has to start anew.
class ScreenReader : public QObject {
    Q_OBJECT

  public:
    ScreenReader();  // before the browser starts

  private Q_SLOTS:
    void change(const QString& interface, const QVariantMap& now);

  private:
    bool is_told = false;
};

}  // namespace kq
