/*
 * Stores the files one after another under a single turn, and repeats a failed pass after five
 * seconds until one succeeds.
 */
#include "runtime/keeper.h"

#include "base/log.h"

namespace kq {

Task<> Keeper::finish() {
    auto turn = co_await turns.take(runtime);
    Result<> outcome;
    // A failure does not end the loop, so later files are still stored; the last error is
    // returned.
    for (std::size_t i = 0; i < files.size(); ++i)
        if (auto stored = co_await files[i](); !stored) outcome = std::move(stored);
    co_return outcome;
}

Task<> Keeper::store() {
    auto stored = co_await finish();
    const bool was_stuck = std::exchange(is_stuck, !stored);
    if (stored) co_return Result<>();
    if (!was_stuck) {
        log_warning("[main] not stored: " + stored.error().text);
        tell(stored.error());
    }
    tries.act(runtime, [this] { return store(); }, runtime.now() + seconds(5));
    co_return Result<>();
}

}  // namespace kq
