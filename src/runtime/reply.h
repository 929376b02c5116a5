#pragma once

#include <memory>
#include <optional>

#include "runtime/runtime.h"

namespace kq {

// Passes one answer from a task to another. `make_reply` returns the sender and the receiver. Runtime thread
// only.
//
// The sender can send one answer. If it is destroyed before that, the waiting receiver learns that there will
// be no answer. If the receiver was destroyed, sending does nothing, and the sender can check that.
template <class T>
class ReplySender;

template <class T>
class ReplyReceiver {
  public:
    // Waits for the answer. Returns nullopt if the sender was destroyed without an answer, or if there is no
    // answer at the time `until`. After a timeout, `timed_out` returns true.
    boost::asio::awaitable<std::optional<T>> wait(Time until = Time::max()) {
        auto kept = state;
        while (!kept->value && !kept->dropped)
            if (!co_await kept->changed.wait(until)) break;
        co_return std::exchange(kept->value, std::nullopt);
    }
    bool timed_out() const { return !state->dropped; }

  private:
    friend class ReplySender<T>;
    struct State {
        explicit State(Runtime& runtime) : changed(runtime) {}
        std::optional<T> value;
        bool dropped = false;
        Signal changed;
    };
    template <class U>
    friend std::pair<ReplySender<U>, ReplyReceiver<U>> make_reply(Runtime& runtime);
    std::shared_ptr<State> state;
};

template <class T>
class ReplySender {
  public:
    ReplySender() = default;  // creates a sender without a receiver
    ReplySender(ReplySender&&) = default;
    ReplySender& operator=(ReplySender&& other) {
        drop();
        state = std::move(other.state);
        return *this;
    }
    ~ReplySender() { drop(); }

    void send(T value) {
        if (!state) return;
        state->value = std::move(value);
        drop();
    }
    bool is_awaited() const { return state && state.use_count() > 1; }

  private:
    template <class U>
    friend std::pair<ReplySender<U>, ReplyReceiver<U>> make_reply(Runtime& runtime);
    void drop() {
        if (!state) return;
        state->dropped = true;
        state->changed.notify();
        state.reset();
    }
    std::shared_ptr<typename ReplyReceiver<T>::State> state;
};

template <class T>
std::pair<ReplySender<T>, ReplyReceiver<T>> make_reply(Runtime& runtime) {
    std::pair<ReplySender<T>, ReplyReceiver<T>> ends;
    ends.first.state = ends.second.state = std::make_shared<typename ReplyReceiver<T>::State>(runtime);
    return ends;
}

}  // namespace kq
