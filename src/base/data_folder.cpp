#include "base/data_folder.h"

#include <sys/stat.h>

#include <mutex>
#include <utility>

#include "base/system_error.h"

namespace kq {
namespace {

using FolderId = std::pair<dev_t, ino_t>;

struct Guarded {
    fs::path folder, mark;
    std::string content;  // what the file `mark` contained when `guard_data_folder` was called
    FolderId id;
    std::function<void()> tell;
    bool is_gone = false;
};
std::mutex lock;
Guarded guarded;

bool lies_in(const fs::path& place, const fs::path& folder) {
    return !folder.empty() && std::ranges::mismatch(folder, place).in1 == folder.end();
}

FolderId id_of(const fs::path& folder) {
    struct stat info{};
    return ::stat(folder.c_str(), &info) == 0 ? FolderId(info.st_dev, info.st_ino) : FolderId();
}

bool is_here(const Guarded& known) {
    const auto content = read_file(known.mark);
    if (content == known.content) return true;
    if (id_of(known.folder) != known.id) return false;
    std::error_code error;
    // The data folder is still the same one. So the disk is present, even if the mark file was changed or
    // deleted. But if the mark file cannot be read for another reason, the disk has failed.
    return content || fs::status(known.mark, error).type() == fs::file_type::not_found;
}

}  // namespace

void guard_data_folder(const fs::path& folder, const fs::path& mark, std::function<void()> tell) {
    auto content = read_file(mark);
    std::lock_guard guard(lock);
    // Remove a slash at the end of the path. Otherwise the path would have an empty last part, and `lies_in`
    // would compare it.
    auto place = folder.has_filename() ? folder : folder.parent_path();
    guarded = content ? Guarded{place, mark, std::move(*content), id_of(place), std::move(tell)} : Guarded();
}

Result<> expect_data_folder(const fs::path& place) {
    Guarded known;
    {
        std::lock_guard guard(lock);
        if (!lies_in(place, guarded.folder)) return {};
        known = guarded;
    }
    // Check the folder without holding the lock. A lost disk may never answer, and threads that write to
    // other disks must not wait for it.
    const bool is_gone = !is_here(known);
    {
        std::lock_guard guard(lock);
        // report each loss of the folder only once
        if (std::exchange(guarded.is_gone, is_gone)) known.tell = {};
    }
    if (!is_gone) return {};
    if (known.tell) known.tell();
    return fail("failure.dataGone", {{"folder", known.folder.string()}}, failure::data_gone);
}

Result<> make_folder(const fs::path& place) {
    TRY(expect_data_folder(place));
    std::error_code error;
    fs::create_directories(place, error);
    return error ? system_error(error.value()) : Result<>();
}

}  // namespace kq
