#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>

namespace kq {

// The lifetime of something: a tab, a login, a window, the program. Code that begins work for it also says
// here how to stop that work, and then need not check whether it is still wanted. Only the work ends with the
// scope: state stays as long as something refers to it. Copies are the same scope. Runtime thread only,
// except for the token.
class Scope {
    struct State;

  public:
    using Work = std::move_only_function<void()>;

    class Ending {
      public:
        void withdraw();  // harmless after the work has run

      private:
        friend Scope;
        std::weak_ptr<State> state;
        std::uint64_t number = 0;
    };

    Scope();
    static Scope ended();

    // Runs `work` once when the scope ends, the newest work first; at once if the scope has already ended.
    Ending at_end(Work work);
    // Ends this scope when the other one ends. For work that belongs to several things: a tab and a window.
    void end_with(Scope other);
    void end();

    bool has_ended() const { return token().stop_requested(); }
    std::stop_token token() const;  // for other threads, see Runtime::on_thread

  private:
    std::shared_ptr<State> state;
};

}  // namespace kq
