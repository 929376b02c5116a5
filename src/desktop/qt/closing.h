#pragma once

#include <QTimer>
#include <QWidget>

namespace kq {

// Closes a window after the user has clicked "close". If the page may have to ask the user first, it gets an
// event and closes the window itself. If it does not confirm the event, the window closes without waiting for
// the page.
class Closing : public QObject {
    Q_OBJECT
  public:
    enum class Stage {
        open,
        telling_page,  // the page was told of the click on "close", but has not confirmed it yet
        page_agrees,   // the window may close, because the page has agreed or cannot answer
        over,          // the window closes without a question
    };

    explicit Closing(QWidget* window);
    bool is_over() const { return stage == Stage::over; }

    void page_begins();         // a new page has replaced the old one, which can no longer answer
    void hold(bool on);         // on = the page wants to ask the user before the window closes
    void page_has_heard();      // the page has confirmed the click, and now decides about the window
    bool ask_page_to_close();   // call this in a close event; true = the page decides
    void close_with_page();     // closes the window: the page has agreed, or cannot answer
    void close_without_page();  // closes the window without asking the page

  Q_SIGNALS:
    void tells_page();

  private:
    QWidget* const window;
    Stage stage = Stage::open;
    bool is_held = false;
    QTimer looks;  // checks regularly whether the page has confirmed the click
    int looked = 0;
};

}  // namespace kq
