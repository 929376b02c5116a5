#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "runtime/scope.h"

namespace kq {

// What several ask for, each as long as his scope lasts: the user, a page, a guest. Runtime thread only.
template <class T>
class Wishes {
  public:
    struct Wish {
        Scope owner;
        T value;
        Scope::Ending ending;
    };

    // `ended`: somebody has gone, and his wish with him.
    explicit Wishes(std::function<void()> ended = [] {}) : ended(std::move(ended)) {}
    ~Wishes() {
        for (Wish& wish : wishes) wish.ending.withdraw();
    }
    Wishes(const Wishes&) = delete;

    // In place of what the same one wished before. The newest stands last.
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
