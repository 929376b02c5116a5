#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

namespace kq {

// Lets other parts of the program store their own data in an object, for example in a tab. The object has one
// value of each C++ type, which is created at its first use and deleted with the object.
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
