#pragma once

#include <QTimer>
#include <QWebEngineView>
#include <chrono>
#include <functional>

namespace kq {

// A watchdog: notices when a window's page has crashed, no longer reacts, or shows nothing any more, and
// whether that is the page's own fault. For pages from outside it notices only crashes; the rest is their own
// affair.
class PageWatch : public QObject {
  public:
    struct Report {
        std::function<void()> there;  // the page was loaded, maybe again, and shows something
        std::function<void(bool by_others)> gone;
        std::function<void()> stuck;    // the page reacts, but is not painted
        std::function<void()> held_up;  // the page has to wait because this thread is always busy
    };
    PageWatch(QWebEngineView* window, bool is_ours, Report report);

    void begin();  // watches a page from now on; it may have been loaded long ago

    bool is_gone() const { return state == State::gone; }
    void expect_answer();            // the user waits for the page: it has less time to react
    void load(const QUrl& address);  // replaces the page, even if it has died or hangs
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
    std::chrono::milliseconds silence{};     // since the page last showed something
    std::chrono::nanoseconds work_before{};  // processor time of this thread when the silence began
    std::chrono::milliseconds pause_before_look{};
    // How long the page had waited for a processor at the last look.
    std::chrono::nanoseconds queued_at_look{};
    std::chrono::nanoseconds unpainted{};  // how long the user has waited for a picture
    std::chrono::steady_clock::time_point answered_at{};
    std::chrono::nanoseconds work_at_look{};  // processor time of this thread at the last look
    bool reacts = true;
    bool loads_at_end = false;  // the new page waits until the process of the old one has ended
    QUrl coming;                // the address that is to replace the page
};

}  // namespace kq
