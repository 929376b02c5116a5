#include "desktop/qt/page_watch.h"

#include <QPointer>
#include <algorithm>
#include <csignal>
#include <ctime>
#include <fstream>

namespace kq {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds patience = 8s, patience_of_user = 3s;
constexpr std::chrono::milliseconds patience_at_start = 30s;  // long enough for slow machines
constexpr std::chrono::milliseconds patience_with_others = 4s, patience_with_painting = 10s;
constexpr auto pause_between_looks = 2000ms;

// Checks whether the page has any content, and whether the browser paints it. Our own pages put their content
// into the element "root". Outside pages do not have this element, so they always count as filled.
// `awaitsPicture` is the time of the first click or key after which the browser has painted nothing, see
// ui/src/stores/theme.ts.
constexpr char shows_something[] = R"(
    document.getElementById('root')?.childElementCount !== 0 &&
    (performance.now() - window.awaitsPicture > 1000 && document.hasFocus() ? 'unpainted' : 'painted'))";

// Returns the processor time of this thread, which does all work that pages request from the browser.
std::chrono::nanoseconds work_so_far() {
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

// Returns how long the main thread of a process has waited for a free processor. In the process of a page,
// the main thread runs the page's scripts.
std::chrono::nanoseconds time_in_queue(qint64 process) {
    std::int64_t worked = 0, queued = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/schedstat") >> worked >> queued;
    return std::chrono::nanoseconds(queued);
}

}  // namespace

PageWatch::PageWatch(QWebEngineView* window, bool is_ours, Report report)
    : QObject(window), window(window), is_ours(is_ours), report(std::move(report)) {
    timer.setSingleShot(true);
    connect(&timer, &QTimer::timeout, this, &PageWatch::look);
    connect(window->page(), &QWebEnginePage::urlChanged, this, [this] { coming.clear(); });
    connect(window->page(), &QWebEnginePage::loadFinished, this, [this](bool succeeded) {
        coming.clear();
        // An outside page also counts as loaded if it has failed, because the browser then shows a page with
        // the error.
        if (succeeded || !this->is_ours) begin();
    });
    connect(window->page(), &QWebEnginePage::renderProcessTerminated, this, [this](auto status, int) {
        reacts = true;  // the page's process has ended, so `load_again` need not kill it
        if (std::exchange(loads_at_end, false))
            // load the next page a little later, because the browser is still busy with the old one
            QTimer::singleShot(0, this, &PageWatch::load_now);
        else if (status != QWebEnginePage::NormalTerminationStatus)
            set_state(State::gone);
    });
}

void PageWatch::begin() {
    state = State::loading;
    silence = {};
    if (!is_ours) return set_state(State::there);
    // If the page has no way to the program, only a new process gives it one. A reload is not enough.
    window->page()->runJavaScript("window.isLost === true", [self = QPointer(this)](const QVariant& is_lost) {
        if (!self || !is_lost.toBool()) return;
        self->reacts = false;
        self->report.lost();
    });
    look();
}

void PageWatch::set_state(State next, bool by_others) {
    if (std::exchange(state, next) == next) return;
    if (next == State::there) report.there();
    if (next == State::gone) report.gone(by_others);
}

// Checks whether the page still reacts. The time without a reaction is measured in rounds of the timer and
// not with a clock, because a clock also runs while the computer sleeps. If the page's process has to wait
// for a free processor, the page gets up to twice the time, because waiting costs the user less than a
// reload.
void PageWatch::look() {
    if (state == State::gone) return;
    const auto queued = time_in_queue(window->page()->renderProcessPid());
    const auto waited = queued - std::exchange(queued_at_look, queued);
    if (silence > 0s)
        silence -= std::clamp(duration_cast<std::chrono::milliseconds>(waited), 0ms, pause_before_look / 2);
    const auto work = work_so_far() - work_before;
    if (silence >= (state == State::loading ? patience_at_start : patience))
        return set_state(State::gone, work > patience_with_others / 2);
    const auto pause = pause_before_look = state == State::loading ? 200ms : pause_between_looks;
    timer.start(pause);
    bool is_out_of_sight = !window->isVisible() || window->isMinimized();
    if (state == State::there && silence == 0s && is_out_of_sight) return;
    if (silence == 0s) work_before = work_so_far();
    if (state == State::there && silence >= patience_with_others && work > patience_with_others / 2)
        report.held_up();
    silence += pause;
    reacts = false;
    window->page()->runJavaScript(shows_something, [self = QPointer(this)](const QVariant& answer) {
        if (!self || !answer.isValid()) return;
        self->reacts = true;
        if (answer == false) return;
        self->follow_painting(answer == "unpainted");
        self->silence = {};
        self->set_state(State::there);
        if (!self->timer.isActive()) self->timer.start(2s);  // the page has recovered without a reload
    });
}

// Detects that the browser does not paint the page, although the page's scripts still run. This can last for
// minutes. Time in which the main thread is busy does not count.
void PageWatch::follow_painting(bool is_awaited) {
    const auto work = work_so_far() - std::exchange(work_at_look, work_so_far());
    const auto now = std::chrono::steady_clock::now();
    const auto pause =
        std::min<std::chrono::nanoseconds>(now - std::exchange(answered_at, now), pause_between_looks);
    if (!is_awaited) unpainted = {};
    if (!is_awaited || state != State::there || work > pause / 2) return;
    const auto before = std::exchange(unpainted, unpainted + pause);
    if (before < patience_with_painting && unpainted >= patience_with_painting) report.stuck();
}

void PageWatch::expect_answer() {
    // From now on, the page has only `patience_of_user` left to react. If it already has less time left,
    // nothing changes.
    if (state != State::there || silence >= patience - patience_of_user) return;
    // Hidden pages are not checked, so `work_before` may be outdated. Measure it again, because the time in
    // which the page does not answer begins now.
    if (silence == 0s) work_before = work_so_far();
    silence = patience - patience_of_user;
    look();
}

void PageWatch::load(const QUrl& address) {
    coming = address;
    if (is_ours) return window->load(address);
    load_now();
    // The browser loads the new URL only after the old page has agreed. A page that hangs never agrees. So
    // test whether the old page reacts. If it does not, `load_again` ends its process.
    reacts = false;
    window->page()->runJavaScript("0", [self = QPointer(this)](const QVariant&) {
        if (self) self->reacts = true;
    });
    QTimer::singleShot(patience_of_user, this, [this, address] {
        if (!reacts && coming == address) load_again();
    });
}

void PageWatch::load_now() {
    coming.isEmpty() || coming == window->url() ? window->reload() : window->load(coming);
}

void PageWatch::load_again() {
    qint64 process = window->page()->renderProcessPid();
    if (reacts || process <= 0) return load_now();
    loads_at_end = true;  // a page that hangs cannot be replaced, so end its process first
    ::kill(pid_t(process), SIGKILL);
}

}  // namespace kq
