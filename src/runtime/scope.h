#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <stop_token>

namespace kq {

// The time that something lasts: a tab, a login, a window, the program. Whoever begins work for it says here
// how that ends, and need not look whether it is still wanted. Only the work ends: state stays as long as
// somebody refers to it. Copies speak of the same scope. Runtime thread only, but for the token.
class Scope {
    struct State;

  public:
    using Work = std::move_only_function<void()>;

    class Ending {
      public:
        void withdraw();  // harmless once it has run

      private:
        friend Scope;
        std::weak_ptr<State> state;
        std::uint64_t number = 0;
    };

    Scope();
    static Scope ended();

    // Runs when the scope ends, once and the newest first. At once when it has ended already.
    Ending at_end(Work work);
    // Ends this one, too, when the other does. For what belongs to several: a tab and a window.
    void end_with(Scope other);
    void end();

    bool has_ended() const { return token().stop_requested(); }
    std::stop_token token() const;  // for other threads, see Runtime::on_thread

  private:
    std::shared_ptr<State> state;
};

}  // namespace kq
