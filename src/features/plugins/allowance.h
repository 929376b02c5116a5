#pragma once

#include <algorithm>

#include "runtime/runtime.h"

namespace kq {

// So much in a time, far above what a plugin needs: one that floods the program is refused, or has to wait.
class Allowance {
  public:
    Allowance(std::size_t most, Clock::duration time) : most(most), time(time) {}

    bool take(Time now) {
        begin_anew(now);
        return ++used <= most;
    }
    // Too much at once is all that there is of a time. One task at a time, see Turns.
    boost::asio::awaitable<void> wait(Runtime& runtime, std::size_t amount = 1) {
        begin_anew(runtime.now());
        if (used + std::min(amount, most) > most) {
            co_await runtime.sleep_until(end);
            begin_anew(end);
        }
        used += amount;
    }

  private:
    void begin_anew(Time now) {
        if (now < end) return;
        used = 0;
        end = now + time;
    }
    std::size_t most, used = 0;
    Clock::duration time;
    Time end{};
};

}  // namespace kq
