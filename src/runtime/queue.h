#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <utility>

namespace kq {

// A queue of unlimited length with one reader. After `set_reader` has been called, each new item goes
// directly to the reader. Before that, the queue stores the items. Runtime thread only: other threads must
// use `Runtime::post`.
template <class T>
class Queue {
  public:
    // Returns false if the reader has closed the queue. The item is then dropped.
    bool push(T item) {
        if (closed) return false;
        if (reader) {
            // call a copy: the reader may close the queue, which deletes `reader` during the call
            auto kept = reader;
            kept(std::move(item));
        } else {
            items.push_back(std::move(item));
        }
        return true;
    }

    // From now on, `push` calls `function` directly with each item, without a delay. Items that are already
    // waiting come first.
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
