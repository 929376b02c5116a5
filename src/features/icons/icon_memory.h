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
std::string icon_file_name(const IconKey& key);  // in the folder of icons that were fetched before

// What is known of the servers' icons, and which of them are not to be asked for yet. What was not needed for
// longest is forgotten when it becomes too much (an LRU cache). Runtime thread only.
class IconMemory {
  public:
    explicit IconMemory(std::size_t budget = 32 << 20) : budget(budget) {}

    const Icon* find(const IconKey& key);          // null when nothing is known; until the next change
    void remember(const IconKey& key, Icon icon);  // it may be asked for again
    void forget(const IconKey& key);

    // Not before this time; an earlier one changes nothing.
    void hold_back(const IconKey& key, Time until);
    bool is_held_back(const IconKey& key, Time now) const;

    // Something has changed, and what has failed may work now.
    void forget_failure(const IconKey& key);
    void forget_failures(const std::string& server, Time not_before);

  private:
    struct Known {
        IconKey key;
        Icon icon;
    };
    std::size_t budget;
    std::size_t bytes = 0;
    std::list<Known> known;  // the last used first
    std::map<IconKey, std::list<Known>::iterator> by_key;
    std::map<IconKey, Time> held_back;
};

}  // namespace kq
