#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace kq {

// From one thread to another when only the newest counts, as with pictures of a screen: who puts something in
// never waits, and what the other has not taken by then is dropped.
template <class T>
class Newest {
  public:
    // Gives back the item that nobody has taken in time: its memory can serve for the next one. None = all
    // were taken, and whoever takes them without wait() must be told that there is one again.
    std::optional<T> put(T item) {
        std::optional<T> dropped(std::move(item));
        {
            std::lock_guard guard(lock);
            dropped.swap(newest);
        }
        arrived.notify_one();
        return dropped;
    }

    std::optional<T> take() {
        std::lock_guard guard(lock);
        return std::exchange(newest, std::nullopt);
    }

    // None when it is to stop, even if there is something.
    std::optional<T> wait(std::stop_token stop) {
        std::unique_lock guard(lock);
        arrived.wait(guard, stop, [&] { return newest.has_value(); });
        if (stop.stop_requested()) return {};
        return std::exchange(newest, std::nullopt);
    }

  private:
    std::mutex lock;
    std::condition_variable_any arrived;
    std::optional<T> newest;
};

}  // namespace kq
