#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "runtime/scope.h"

namespace kq {

// Stores a wish for each owner, like the user, a page or a plugin. The wish is deleted when its owner's scope
// ends. Runtime thread only.
template <class T>
class Wishes {
  public:
    struct Wish {
        Scope owner;
        T value;
        Scope::Ending ending;
    };

    // `ended` is called after a wish was deleted because its owner's scope has ended.
    explicit Wishes(std::function<void()> ended = [] {}) : ended(std::move(ended)) {}
    ~Wishes() {
        for (Wish& wish : wishes) wish.ending.withdraw();
    }
    Wishes(const Wishes&) = delete;

    // Replaces the owner's earlier wish. The newest wish is the last one in `all`.
    void set(const Scope& owner, T value) {
        drop(owner);
        if (owner.has_ended()) return;
        wishes.push_back({owner, std::move(value)});
        wishes.back().ending = Scope(owner).at_end([this] {
            std::erase_if(wishes, [](const Wish& wish) { return wish.owner.has_ended(); });
            ended();
        });
    }
    void drop(const Scope& owner) {
        auto own = std::ranges::find_if(
            wishes, [&](const Wish& wish) { return wish.owner.token() == owner.token(); });
        if (own == wishes.end()) return;
        own->ending.withdraw();
        wishes.erase(own);
    }

    const T* of(const Scope& owner) const {  // null = none
        auto own = std::ranges::find_if(
            wishes, [&](const Wish& wish) { return wish.owner.token() == owner.token(); });
        return own == wishes.end() ? nullptr : &own->value;
    }
    const std::vector<Wish>& all() const { return wishes; }
    const T* last() const { return wishes.empty() ? nullptr : &wishes.back().value; }  // null = none

  private:
    const std::function<void()> ended;
    std::vector<Wish> wishes;
};

}  // namespace kq
