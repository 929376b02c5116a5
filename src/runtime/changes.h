#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>

#include "runtime/scope.h"

namespace kq {

// Calls all registered functions (hooks) after each change. The hooks must find out themselves what has
// changed. Runtime thread only.
class Changes {
  public:
    // Calls `hook` after each change until the scope ends. Changes are frequent. If a hook has much to do, it
    // should only note that something has changed, and do the work later.
    void follow(Scope scope, std::function<void()> hook) const {
        if (scope.has_ended()) return;
        auto number = ++state->last_number;
        state->hooks.emplace(number, std::move(hook));
        scope.at_end([weak = std::weak_ptr(state), number] {
            if (auto kept = weak.lock()) kept->hooks.erase(number);
        });
    }

    // Calls all hooks. A hook may add and remove hooks while it runs.
    void tell() const {
        auto kept = state;
        for (auto next = kept->hooks.begin(); next != kept->hooks.end();) {
            auto [number, hook] = *next;
            hook();
            next = kept->hooks.upper_bound(number);
        }
    }

  private:
    struct State {
        std::map<std::uint64_t, std::function<void()>> hooks;
        std::uint64_t last_number = 0;
    };
    std::shared_ptr<State> state = std::make_shared<State>();
};

}  // namespace kq
