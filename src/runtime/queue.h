#pragma once

#include <deque>
#include <functional>
#include <optional>

#include "runtime/runtime.h"

namespace kq {

// An unbounded queue between tasks, read by one task at a time. Runtime thread only; other threads post().
template <class T>
class Queue {
  public:
    explicit Queue(Runtime& runtime) : arrived(runtime) {}

    // false when the reader has closed the queue: the item is dropped.
    bool push(T item) {
        if (closed) return false;
        if (reader) {
            auto kept = reader;  // the reader may close the queue
            kept(std::move(item));
        } else {
            items.push_back(std::move(item));
            arrived.notify();
        }
        return true;
    }

    // In place of pop(): every item goes straight to `function`, within push() and so without any delay.
    // Items that wait go first.
    void set_reader(std::function<void(T)> function) {
        while (auto item = pop_now()) function(std::move(*item));
        if (!closed) reader = std::move(function);
    }

    // The next item; none when the queue is closed and empty, or the time is up.
    boost::asio::awaitable<std::optional<T>> pop(Time until = Time::max()) {
        while (items.empty() && !closed)
            if (!co_await arrived.wait(until)) break;
        co_return pop_now();
    }

    std::optional<T> pop_now() {
        if (items.empty()) return {};
        std::optional<T> item(std::move(items.front()));
        items.pop_front();
        return item;
    }

    void close() {
        closed = true;
        reader = nullptr;
        arrived.notify();
    }
    bool is_closed() const { return closed; }

  private:
    std::deque<T> items;
    std::function<void(T)> reader;
    Signal arrived;
    bool closed = false;
};

}  // namespace kq
