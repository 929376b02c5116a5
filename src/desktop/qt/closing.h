#pragma once

#include <QTimer>
#include <QWidget>

namespace kq {

// The way from a click on "close" to a closed window. A page may have to ask the user first: then it is told,
// and closes the window itself. One that does not even hear of it is not waited for.
class Closing : public QObject {
    Q_OBJECT
  public:
    enum class Stage {
        open,
        telling_page,  // that the user closes the window; it has not heard so yet
        page_agrees,   // it has asked what there was to ask, or cannot
        over,          // nobody is asked any more
    };

    explicit Closing(QWidget* window);
    bool is_over() const { return stage == Stage::over; }

    void page_begins();         // and knows nothing of what the one before had to ask
    void hold(bool on);         // for the page, which may have to ask
    void page_has_heard();      // it closes the window once the user has answered
    bool is_left_to_page();     // in a close event; tells the page
    void close_with_page();     // it agrees
    void close_without_page();  // whatever anybody says

  Q_SIGNALS:
    void tells_page();

  private:
    QWidget* const window;
    Stage stage = Stage::open;
    bool is_held = false;
    QTimer looks;  // whether the page has heard it
    int looked = 0;
};

}  // namespace kq
