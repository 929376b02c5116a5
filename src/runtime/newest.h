#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace kq {

// Hands items from one thread to another when only the newest counts, as with pictures of a screen. `put`
// never waits, and replaces an item that the other thread has not taken yet.
template <class T>
class Newest {
  public:
    // Gives back the item that was replaced: its memory can serve for the next one. None = the other thread
    // had taken everything. In that case the caller has to tell the other thread about the new item, unless
    // that thread uses `wait`.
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

    // Waits for an item. None when the thread is to stop, even if there is an item.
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
