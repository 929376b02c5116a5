#pragma once

#include <QTimer>
#include <QWebEngineView>
#include <chrono>
#include <functional>

namespace kq {

// A watchdog: notices when a window's page is gone, that is, it has crashed, no longer reacts, or shows
// nothing any more, and whether that is its own fault. Pages from outside are only seen to crash; the rest is
// their own affair.
class PageWatch : public QObject {
  public:
    struct Report {
        std::function<void()> there;  // it was loaded, also once more, and shows something
        std::function<void(bool by_others)> gone;
        std::function<void()> stuck;    // it reacts, but is not painted
        std::function<void()> held_up;  // it has to wait since this thread finds no rest
    };
    PageWatch(QWebEngineView* window, bool is_ours, Report report);

    void begin();  // a page is loaded, and may have been for long

    bool is_gone() const { return state == State::gone; }
    void expect_answer();            // the user waits for the page: it has less time to react
    void load(const QUrl& address);  // in the place of the page, whatever has become of it
    void load_again();

  private:
    enum class State { loading, there, gone };
    void look();
    void load_now();
    void set_state(State next, bool by_others = false);
    void follow_painting(bool is_awaited);

    QWebEngineView* window;
    bool is_ours;
    Report report;
    QTimer timer;
    State state = State::loading;
    std::chrono::milliseconds silence{};     // since it last showed something
    std::chrono::nanoseconds work_before{};  // of this thread, until then
    std::chrono::milliseconds pause_before_look{};
    std::chrono::nanoseconds queued_at_look{};  // the page, until the last one
    std::chrono::nanoseconds unpainted{};       // so long the user has waited for a picture
    std::chrono::steady_clock::time_point answered_at{};
    std::chrono::nanoseconds work_at_look{};  // of this thread, until the last one
    bool reacts = true;
    bool loads_at_end = false;  // of its process
    QUrl coming;                // that is to take the place of the page
};

}  // namespace kq
