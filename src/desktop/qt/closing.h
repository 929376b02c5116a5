#pragma once

#include <QTimer>
#include <QWidget>

namespace kq {

// Closes a window after the user has clicked "close". If its page may have to ask the user first, the page is
// told, and closes the window itself. If the page does not even confirm that it was told, the window closes
// without it.
class Closing : public QObject {
    Q_OBJECT
  public:
    enum class Stage {
        open,
        telling_page,  // the page is told that the user closes the window, and has not confirmed it yet
        page_agrees,   // the page has asked the user, or is not able to ask
        over,          // nobody is asked any more
    };

    explicit Closing(QWidget* window);
    bool is_over() const { return stage == Stage::over; }

    void page_begins();         // a new page: what the one before had to ask is forgotten
    void hold(bool on);         // whether the page may have to ask the user
    void page_has_heard();      // the page closes the window once the user has answered
    bool is_left_to_page();     // call it in a close event; true = the page was told and decides
    void close_with_page();     // the page agrees
    void close_without_page();  // asks nobody

  Q_SIGNALS:
    void tells_page();

  private:
    QWidget* const window;
    Stage stage = Stage::open;
    bool is_held = false;
    QTimer looks;  // checks whether the page has confirmed
    int looked = 0;
};

}  // namespace kq
