#include "desktop/qt/closing.h"

namespace kq {
namespace {

constexpr std::chrono::milliseconds pause_between_looks{500};
constexpr int most_looks = 4;

}  // namespace

Closing::Closing(QWidget* window) : QObject(window), window(window) {
    // If the page does not confirm the click on "close" in time, the window closes. This time is measured in
    // rounds of the timer: while this thread is blocked, the page's answer cannot arrive, but the timer does
    // not run, either.
    looks.callOnTimeout(this, [this] {
        if (++looked >= most_looks) close_with_page();
    });
}

void Closing::page_begins() {
    is_held = false;
    if (stage == Stage::telling_page) close_with_page();
}

void Closing::hold(bool on) {
    is_held = on;
}

void Closing::page_has_heard() {
    looks.stop();
    if (stage == Stage::telling_page) stage = Stage::open;
}

bool Closing::ask_page_to_close() {
    if (!is_held || stage == Stage::page_agrees || stage == Stage::over) return false;
    if (stage == Stage::telling_page) return true;
    stage = Stage::telling_page;
    looked = 0;
    looks.start(pause_between_looks);
    Q_EMIT tells_page();
    return true;
}

void Closing::close_with_page() {
    looks.stop();
    if (stage != Stage::over) stage = Stage::page_agrees;
    window->close();
    // Some windows are only hidden when they close, and may be shown again. The next click on "close" must
    // then ask the page again.
    if (stage == Stage::page_agrees) stage = Stage::open;
}

void Closing::close_without_page() {
    stage = Stage::over;
    window->close();
}

}  // namespace kq
