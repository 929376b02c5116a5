#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace kq {

// Passes items from one thread to another if only the newest item is needed, like pictures of a screen. `put`
// never waits. It replaces an item that the other thread has not taken yet.
template <class T>
class Newest {
  public:
    // Stores the new item. If the other thread has not taken the previous item yet, returns the previous
    // item, so that the caller can use its memory again. Otherwise returns nullopt. Then the caller must tell
    // the other thread that there is a new item, unless that thread calls `wait`.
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

    // Waits for an item. Returns nullopt if the thread must stop, even if there is an item.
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
