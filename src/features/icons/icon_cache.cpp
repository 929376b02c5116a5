#include "features/icons/icon_cache.h"

#include <algorithm>

#include "base/file_name_from.h"

namespace kq {
namespace {

constexpr std::size_t most_held_back = 10'000;

std::size_t cost(const Icon& icon) {
    return 300 + icon.url.size() + icon.error.size();
}

}  // namespace

std::string icon_file_name(const IconKey& key) {
    return file_name_from("v2-" + key.server + "-" + std::to_string(key.id)) + ".bin";
}

const Icon* IconCache::find(const IconKey& key) {
    auto found = by_key.find(key);
    if (found == by_key.end()) return nullptr;
    known.splice(known.begin(), known, found->second);
    return &known.front().icon;
}

void IconCache::remember(const IconKey& key, Icon icon) {
    forget(key);
    bytes += cost(icon);
    known.push_front({key, std::move(icon)});
    by_key[key] = known.begin();
    while (bytes > budget && known.size() > 1) {
        bytes -= cost(known.back().icon);
        by_key.erase(known.back().key);
        known.pop_back();
    }
}

void IconCache::forget(const IconKey& key) {
    held_back.erase(key);
    auto found = by_key.find(key);
    if (found == by_key.end()) return;
    bytes -= cost(found->second->icon);
    known.erase(found->second);
    by_key.erase(found);
}

void IconCache::hold_back(const IconKey& key, Time until) {
    if (held_back.size() >= most_held_back) held_back.erase(held_back.begin());
    auto& time = held_back[key];
    time = std::max(time, until);
}

bool IconCache::is_held_back(const IconKey& key, Time now) const {
    auto found = held_back.find(key);
    return found != held_back.end() && found->second > now;
}

void IconCache::forget_failure(const IconKey& key) {
    auto found = by_key.find(key);
    if (found == by_key.end() || found->second->icon.status == Icon::Status::error) forget(key);
}

void IconCache::forget_failures(const std::string& server, Time not_before) {
    for (auto next = by_key.lower_bound({server, 0}); next != by_key.end() && next->first.server == server;) {
        auto icon = next++;
        if (icon->second->icon.status != Icon::Status::error) continue;
        IconKey key = icon->first;
        forget(key);
        hold_back(key, not_before);
    }
    for (auto next = held_back.lower_bound({server, 0});
         next != held_back.end() && next->first.server == server; ++next)
        next->second = std::max(next->second, not_before);
}

}  // namespace kq
