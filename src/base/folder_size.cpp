/*
 * Adds up file sizes recursively and uses these sums to shrink a folder. Errors are not reported:
 * a folder that cannot be listed adds nothing.
 */
#include "base/folder_size.h"

#include <algorithm>
#include <vector>

namespace kq {

std::uint64_t bytes_in(const fs::path& place) {
    std::error_code error;
    // The type of the link itself counts, so a symlink adds 0 bytes and cannot lead into a loop.
    const auto type = fs::symlink_status(place, error).type();
    if (type == fs::file_type::regular) {
        auto size = fs::file_size(place, error);
        return error ? 0 : size;
    }
    std::uint64_t sum = 0;
    if (type != fs::file_type::directory) return sum;
    for (fs::directory_iterator entry(place, error), end; !error && entry != end; entry.increment(error))
        sum += bytes_in(entry->path());
    return sum;
}

void remove_largest(const fs::path& folder, std::uint64_t most) {
    std::vector<std::pair<std::uint64_t, fs::path>> parts;
    std::uint64_t sum = 0;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        sum += parts.emplace_back(bytes_in(entry->path()), entry->path()).first;
    // Entries of 50, 30 and 20 bytes with `most` = 40: the sum falls from 100 to 50, then to 20,
    // so the last one stays.
    std::ranges::sort(parts, std::greater<>());
    for (auto& [bytes, place] : parts) {
        if (sum <= most) return;
        fs::remove_all(place, error);
        sum -= bytes;
    }
}

}  // namespace kq
