#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>

namespace kq {

// The lifetime of an object, like a tab, a login, a window or the program. Code that starts work for the
// object also calls `at_end` with a function that stops this work. So the work does not have to check again
// and again whether the object still exists.
//
// Only the work ends with the scope. Data stay as long as there are references to them. A copy of a scope is
// the same scope. Runtime thread only, except for the token.
class Scope {
    struct State;

  public:
    using Work = std::move_only_function<void()>;

    class Ending {
      public:
        void withdraw();  // cancels the work that was given to `at_end`, if it has not run yet

      private:
        friend Scope;
        std::weak_ptr<State> state;
        std::uint64_t number = 0;
    };

    Scope();
    static Scope ended();

    // Runs `work` once when the scope ends. The newest function runs first. If the scope has already ended,
    // it runs at once.
    Ending at_end(Work work);
    // Ends this scope when the other one ends. For work that belongs to several objects, like a tab and a
    // window.
    void end_with(Scope other);
    void end();

    bool has_ended() const { return token().stop_requested(); }
    std::stop_token token() const;  // for other threads, see Runtime::on_thread

  private:
    std::shared_ptr<State> state;
};

}  // namespace kq
