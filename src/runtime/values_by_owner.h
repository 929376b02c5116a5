#pragma once

#include <algorithm>
#include <functional>
#include <vector>

#include "runtime/scope.h"

namespace kq {

// Keeps a value for each of several owners, such as the user, a page or a plugin, as long as the owner's
// scope lasts. Runtime thread only.
template <class T>
class ValuesByOwner {
  public:
    struct Entry {
        Scope owner;
        T value;
        Scope::Ending ending;
    };

    // `ended` is called when an owner's scope has ended and its value is gone.
    explicit ValuesByOwner(std::function<void()> ended = [] {}) : ended(std::move(ended)) {}
    ~ValuesByOwner() {
        for (Entry& entry : entries) entry.ending.withdraw();
    }
    ValuesByOwner(const ValuesByOwner&) = delete;

    // Replaces the earlier value of the same owner. The newest value is the last one in `all`.
    void set(const Scope& owner, T value) {
        drop(owner);
        if (owner.has_ended()) return;
        entries.push_back({owner, std::move(value)});
        entries.back().ending = Scope(owner).at_end([this] {
            std::erase_if(entries, [](const Entry& entry) { return entry.owner.has_ended(); });
            ended();
        });
    }
    void drop(const Scope& owner) {
        auto own = std::ranges::find_if(
            entries, [&](const Entry& entry) { return entry.owner.token() == owner.token(); });
        if (own == entries.end()) return;
        own->ending.withdraw();
        entries.erase(own);
    }

    const T* of(const Scope& owner) const {  // null = none
        auto own = std::ranges::find_if(
            entries, [&](const Entry& entry) { return entry.owner.token() == owner.token(); });
        return own == entries.end() ? nullptr : &own->value;
    }
    const std::vector<Entry>& all() const { return entries; }
    const T* last() const { return entries.empty() ? nullptr : &entries.back().value; }  // null = none

  private:
    const std::function<void()> ended;
    std::vector<Entry> entries;
};

}  // namespace kq
