#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <utility>

namespace kq {

// An unbounded queue with one reader. Items wait only until there is a reader. Runtime thread only: other
// threads use `Runtime::post`.
template <class T>
class Queue {
  public:
    // false when the reader has closed the queue: the item is dropped.
    bool push(T item) {
        if (closed) return false;
        if (reader) {
            auto kept = reader;  // the reader may close the queue
            kept(std::move(item));
        } else {
            items.push_back(std::move(item));
        }
        return true;
    }

    // From now on `push` calls `function` with each item, so there is no delay. Items that already wait come
    // first.
    void set_reader(std::function<void(T)> function) {
        while (auto item = pop_now()) function(std::move(*item));
        if (!closed) reader = std::move(function);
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
    }

  private:
    std::deque<T> items;
    std::function<void(T)> reader;
    bool closed = false;
};

}  // namespace kq
