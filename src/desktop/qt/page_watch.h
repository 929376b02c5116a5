#pragma once

#include <QTimer>
#include <QWebEngineView>
#include <chrono>
#include <functional>

namespace kq {

// A watchdog for a window's page. It detects that the page has crashed, does not react, or shows nothing, and
// whether another page is the reason. For pages from outside it detects only crashes.
class PageWatch : public QObject {
  public:
    struct Report {
        std::function<void()> there;  // the page has loaded, or reacts again after a hang
        std::function<void(bool by_others)> gone;
        std::function<void()> lost;     // the page has no way to the program and has to be loaded again
        std::function<void()> stuck;    // the page reacts, but the browser does not paint it
        std::function<void()> held_up;  // the main thread is so busy that the page cannot react
    };
    PageWatch(QWebEngineView* window, bool is_ours, Report report);

    void begin();  // starts to watch the page; it may be a preloaded page that was loaded long ago

    bool is_gone() const { return state == State::gone; }
    // call this when the user waits for the page, so that a hang is detected sooner
    void expect_answer();
    void load(const QUrl& address);  // loads another page, even if the current one has crashed or hangs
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
    std::chrono::milliseconds silence{};     // how long the page has not reacted, or was empty
    std::chrono::nanoseconds work_before{};  // this thread's processor time when the page last reacted
    std::chrono::milliseconds pause_before_look{};
    // How long the page's process had waited for a free processor in total, as measured at the last check.
    std::chrono::nanoseconds queued_at_look{};
    std::chrono::nanoseconds unpainted{};  // how long the browser has not painted, although the user waits
    std::chrono::steady_clock::time_point answered_at{};
    std::chrono::nanoseconds work_at_look{};  // processor time of this thread at the last check
    bool reacts = true;
    bool loads_at_end = false;  // the new page has to wait until the old page's process has ended
    QUrl coming;                // the URL that was last passed to `load`
};

}  // namespace kq
