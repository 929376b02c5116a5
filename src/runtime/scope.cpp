/*
 * Runs clean-up functions through one shared state, to which each ending refers only weakly. The
 * stop request also marks the scope as ended. Numbers rise, so the last map entry is the newest.
 */
#include "runtime/scope.h"

#include <iterator>
#include <map>
#include <utility>

namespace kq {

struct Scope::State {
    std::stop_source stop;
    std::map<std::uint64_t, Work> endings;  // functions to call when the scope ends, the oldest first
    std::uint64_t last_number = 0;
};

Scope::Scope() : state(std::make_shared<State>()) {}

Scope Scope::ended() {
    Scope scope;
    scope.end();
    return scope;
}

Scope::Ending Scope::at_end(Work work) {
    Ending ending;
    if (has_ended()) {
        work();
        return ending;
    }
    ending.state = state;
    ending.number = ++state->last_number;
    state->endings.emplace(ending.number, std::move(work));
    return ending;
}

void Scope::end_with(Scope other) {
    auto ending = other.at_end([weak = std::weak_ptr(state)] {
        Scope scope;
        if ((scope.state = weak.lock())) scope.end();
    });
    // If this scope ends first, its entry leaves `other`, which may live much longer.
    at_end([ending]() mutable { ending.withdraw(); });
}

void Scope::end() {
    auto kept = state;  // keeps the state alive, because the functions below may destroy this scope
    kept->stop.request_stop();
    // Each function leaves the map before it runs, so a nested `end()` cannot run it again.
    while (!kept->endings.empty()) {
        auto newest = kept->endings.extract(std::prev(kept->endings.end()));
        newest.mapped()();
    }
}

std::stop_token Scope::token() const {
    return state->stop.get_token();
}

void Scope::Ending::withdraw() {
    if (auto kept = state.lock()) kept->endings.erase(number);
}

}  // namespace kq
