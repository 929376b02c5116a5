#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <utility>

namespace kq {

// An unlimited queue with one reader. Items wait only while there is no reader. Runtime thread only. Other
// threads must use `Runtime::post`.
template <class T>
class Queue {
  public:
    // Returns false if the reader has closed the queue. The item is then dropped.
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
