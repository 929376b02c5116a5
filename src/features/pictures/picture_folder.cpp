/*
 * Keeps pictures as files and uses each file's modification time as the time of its last use.
 * `read` renews that time, and `keep` counts what it writes and now and then starts a cleanup that
 * deletes the files with the oldest times. File work runs on the pool, while the counter is
 * changed before the switch to it.
 */
#include "features/pictures/picture_folder.h"

#include <algorithm>
#include <vector>

#include "base/data_folder.h"

namespace kq {
namespace {

constexpr std::uint64_t largest_picture = 4 << 20;

// Rounds up to whole blocks of 4096 bytes: 1 becomes 4096, and 4097 becomes 8192.
std::uint64_t space_on_disk(std::uint64_t bytes) {
    return (bytes + 4095) / 4096 * 4096;
}

void remove_longest_unused(const fs::path& folder, std::uint64_t budget) {
    struct File {
        fs::file_time_type used;
        std::uint64_t bytes;
        fs::path path;
    };
    remove_unfinished_files(folder);
    std::vector<File> files;
    std::uint64_t sum = 0;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        // A separate error code, so that a file that vanishes meanwhile is skipped and does not
        // end the loop.
        std::error_code gone;
        auto used = entry->last_write_time(gone);
        if (gone || !entry->is_regular_file(gone)) continue;
        files.push_back({used, space_on_disk(entry->file_size(gone)), entry->path()});
        sum += files.back().bytes;
    }
    std::ranges::sort(files, {}, &File::used);
    for (const File& file : files) {
        if (sum <= budget) return;
        fs::remove(file.path, error);
        sum -= file.bytes;
    }
}

}  // namespace

boost::asio::awaitable<std::optional<std::string>> PictureFolder::read(std::string name) {
    auto bytes = co_await runtime.on_pool([file = folder / name] {
        auto content = read_file(file, largest_picture);
        std::error_code error;
        // Without this new time, cleanup would go by the age of the file and not by its last use.
        // A failure here does not matter to the caller.
        if (content) fs::last_write_time(file, fs::file_time_type::clock::now(), error);
        return content;
    });
    if (!bytes || bytes->empty()) co_return std::nullopt;
    co_return std::move(*bytes);
}

boost::asio::awaitable<void> PictureFolder::keep(std::string name, std::string bytes) {
    written_since_cleanup += space_on_disk(bytes.size());
    // The counter starts at the full budget, so the first call normally cleans up what earlier
    // runs left. With a budget of 80 MiB, cleanup comes after more than 10 MiB of writes and goes
    // down to 70 MiB.
    bool full = written_since_cleanup > budget / 8;
    if (full) written_since_cleanup = 0;
    co_await runtime.on_pool([=, this, bytes = std::move(bytes)] {
        if (make_folder(folder)) (void)write_file(folder / name, bytes);
        if (full) remove_longest_unused(folder, budget - budget / 8);
    });
}

boost::asio::awaitable<void> PictureFolder::forget(std::string name) {
    co_await runtime.on_pool([file = folder / name] {
        std::error_code error;
        fs::remove(file, error);
    });
}

}  // namespace kq
