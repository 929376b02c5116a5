#pragma once

#include <algorithm>

#include "runtime/scope.h"
#include "runtime/semaphore.h"

namespace kq {

// A rate limit for a plugin: at most `most` units in each `time`, far above what a plugin needs. Usually a
// call counts as one unit, but a call that causes much work can count as more. A plugin above the limit is
// refused (`take`) or has to wait (`wait`).
class RateLimit {
  public:
    RateLimit(std::size_t most, Clock::duration time) : most(most), time(time) {}

    bool take(Time now) {
        begin_anew(now);
        return ++used <= most;
    }
    // Waits until the rate limit allows `amount` more units. An `amount` above the limit counts as the whole
    // limit. Callers get their turn one after the other: the next one continues when the returned pointer is
    // destroyed. If the plugin has ended, its calls do not wait for the limit.
    boost::asio::awaitable<std::shared_ptr<void>> wait(Runtime& runtime, const Scope& plugin,
                                                       std::size_t amount = 1) {
        auto turn = co_await turns.take(runtime);
        begin_anew(runtime.now());
        if (used + std::min(amount, most) > most && !plugin.has_ended()) {
            co_await runtime.sleep_until(end);
            begin_anew(end);
        }
        used += amount;
        co_return turn;
    }

  private:
    void begin_anew(Time now) {
        if (now < end) return;
        used = 0;
        end = now + time;
    }
    Semaphore turns{1};
    std::size_t most, used = 0;
    Clock::duration time;
    Time end{};
};

}  // namespace kq
