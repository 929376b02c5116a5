#pragma once

#include <memory>
#include <typeindex>
#include <unordered_map>

namespace kq {

// Places for state that belongs to others: one for each type, made at its first use, gone with the owner.
class Seats {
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
