#pragma once

#include <compare>
#include <list>
#include <map>
#include <string>

#include "features/icons/icon.h"
#include "runtime/runtime.h"

namespace kq {

struct IconKey {
    std::string server;  // its unique id
    IconId id = 0;
    auto operator<=>(const IconKey&) const = default;
};
std::string icon_file_name(const IconKey& key);  // the name of the icon's file in the disk cache

// An LRU cache of what is known about the servers' icons. It also knows which icons must not be requested yet
// (back-off). Runtime thread only.
class IconCache {
  public:
    explicit IconCache(std::size_t budget = 32 << 20) : budget(budget) {}

    // null = not in the cache; the pointer is valid until the cache changes
    const Icon* find(const IconKey& key);
    void remember(const IconKey& key, Icon icon);  // also ends the icon's back-off
    void forget(const IconKey& key);

    // Back-off: the icon must not be requested before `until`. If the icon already has a longer back-off,
    // that one stays.
    void hold_back(const IconKey& key, Time until);
    bool is_held_back(const IconKey& key, Time now) const;

    // Removes failed downloads of icons from the cache, so that the icons are requested again. Call this when
    // a new try may succeed, for example after a new login.
    void forget_failure(const IconKey& key);
    void forget_failures(const std::string& server, Time not_before);

  private:
    struct Known {
        IconKey key;
        Icon icon;
    };
    std::size_t budget;
    std::size_t bytes = 0;
    std::list<Known> known;  // sorted by their last use, the newest first
    std::map<IconKey, std::list<Known>::iterator> by_key;
    std::map<IconKey, Time> held_back;
};

}  // namespace kq
