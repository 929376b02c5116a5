#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

namespace kq {

// An object with a `StateByType`, for example a tab, can store data for other parts of the program.
// `of<State>()` returns the object's only value of the type `State`. The value is created at its first use
// and deleted with the object.
class StateByType {
  public:
    template <class State>
    State& of() {
        auto& seat = seats[typeid(State)];
        if (!seat) seat = std::make_shared<State>();
        return *static_cast<State*>(seat.get());
    }

  private:
    std::unordered_map<std::type_index, std::shared_ptr<void>> seats;
};

}  // namespace kq
