#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <mutex>
#include <regex>
#include <system_error>
#include <vector>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/new_file.h"
#include "base/system_error.h"
#include "base/write_all.h"

namespace kq {
namespace {

struct Descriptor {
    int number;
    ~Descriptor() {
        if (number >= 0) ::close(number);
    }
};

// Gives a damaged file a second name, which ends with ".damaged-" and the time, so that its content is kept.
// The file also keeps its first name until a new version replaces it: if the disk is full, there may never be
// a new version.
Result<fs::path> keep_aside(const fs::path& file) {
    auto seconds =
        std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch());
    for (auto number = seconds.count();; ++number) {
        fs::path aside = file;
        aside += ".damaged-" + std::to_string(number);
        std::error_code error;
        if (fs::exists(aside, error)) continue;
        fs::create_hard_link(file, aside, error);
        if (error) fs::copy_file(file, aside, error);  // some disks do not support hard links
        if (error) return system_error(error.value());
        return aside;
    }
}

// Returns the ending for a file while it is being written. It contains the process id, so that
// `remove_unfinished_files` can find files of processes that have crashed.
std::string unfinished_ending() {
    static std::atomic<unsigned> counter{0};
    return ".new-" + std::to_string(::getpid()) + "-" + std::to_string(counter++);
}

Result<> fill(NewFile file, std::string_view content) {
    TRY(file.write(content));
    return file.finish();
}

// Whether the user can write to the file, but cannot create other files in its folder.
bool is_all_that_is_writable(const fs::path& file) {
    std::error_code error;
    auto target = fs::canonical(file, error);
    return !error && fs::is_regular_file(target, error) && ::access(target.c_str(), W_OK) == 0 &&
           ::access(target.parent_path().c_str(), W_OK) != 0;
}

// Overwrites the existing file. First it reserves the disk space, so that the file does not change if the
// disk is full.
Result<> overwrite(const fs::path& file, std::string_view content) {
    Descriptor output{::open(file.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK)};
    struct stat before{};
    if (output.number < 0 || ::fstat(output.number, &before) != 0) return system_error();
    const auto size = off_t(content.size());
    if (size > before.st_size) {
        if (int error = ::posix_fallocate(output.number, before.st_size, size - before.st_size)) {
            // On some disks the file has become longer although the space could not be reserved. So restore
            // its old length.
            if (::ftruncate(output.number, before.st_size) != 0) log_warning("[main] cannot shorten a file");
            return system_error(error);
        }
    }
    TRY(write_all(output.number, content));
    if (::ftruncate(output.number, size) != 0) return system_error();
    // Some disks report only at `close` that they are full.
    if (::close(std::exchange(output.number, -1)) != 0) return system_error();
    return {};
}

}  // namespace

Result<std::string> read_file(const fs::path& file, std::uint64_t limit) {
    Descriptor input{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (input.number < 0) return system_error();
    struct stat info{};
    if (::fstat(input.number, &info) != 0) return system_error();
    if (!S_ISREG(info.st_mode)) return system_error(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
    if (std::uint64_t(info.st_size) > limit) return system_error(EFBIG);

    std::string content;
    char piece[65536];
    for (;;) {
        auto count = ::read(input.number, piece, sizeof piece);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_error();
        if (count == 0) return content;
        content.append(piece, std::size_t(count));
        if (content.size() > limit) return system_error(EFBIG);
    }
}

Result<> write_document(const fs::path& file, std::string_view content) {
    auto made = NewFile::create_document(file, unfinished_ending());
    if (made) return fill(std::move(*made), content);
    return is_all_that_is_writable(file) ? overwrite(file, content) : std::unexpected(made.error());
}

Result<> write_file(const fs::path& file, std::string_view content) {
    return fill(TRY(NewFile::create(file, unfinished_ending(), 0600)), content);
}

Result<> write_or_remove(const fs::path& file, std::string_view content) {
    auto stored = write_file(file, content);
    std::error_code error;
    if (stored || !expect_data_folder(file)) return stored;
    fs::remove(file, error);
    return error ? stored : Result<>();
}

Result<> write_marker_file(const fs::path& file) {
    TRY(expect_data_folder(file));
    return std::ofstream(file) ? Result<>() : system_error();
}

void remove_unfinished_files(const fs::path& folder) {
    static const std::regex unfinished(R"(.+\.new-(\d+)-\d+)");
    const std::string own = std::to_string(::getpid());
    std::error_code error;
    std::vector<fs::path> found;
    for (fs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
        std::smatch parts;
        const std::string name = file->path().filename();
        if (std::regex_match(name, parts, unfinished) && parts[1] != own) found.push_back(file->path());
    }
    for (const fs::path& file : found) fs::remove(file, error);
}

Json read_json_file(const fs::path& folder, std::string_view name) {
    auto text = read_file(folder / name);
    return text ? parse_json(*text).value_or(Json()) : Json();
}

Result<> write_json_file(const fs::path& folder, std::string_view name, const Json& value) {
    TRY(make_folder(folder));
    return write_file(folder / name, json_text(value, true) + "\n");
}

Result<Json> update_json_file(const fs::path& folder, std::string_view name,
                              const std::function<void(Json&)>& change,
                              const std::function<bool(const Json&)>& expected) {
    // If the disk with the user's data is missing, a file on that disk seems not to exist. So fail, and do
    // not treat it as a new file.
    TRY(expect_data_folder(folder));
    // Only one thread at a time may change a file. There are several locks, and the file's path selects one
    // of them. So a slow write to one file blocks hardly any other file.
    static std::array<std::mutex, 61> locks;
    std::lock_guard lock(locks[fs::hash_value(folder / name) % locks.size()]);

    Json value;
    std::error_code error;
    fs::path file = folder / name, aside;
    bool is_there = fs::exists(file, error);
    // An error means that the disk has failed. The file may still exist, so do not treat it as a new one.
    if (error) return system_error(error.value());
    if (is_there) {
        auto text = TRY(read_file(file));
        auto parsed = parse_json(text);
        if (parsed && (!expected || expected(*parsed)))
            value = std::move(*parsed);
        else
            aside = TRY(keep_aside(file));
    }
    Json before = value;
    change(value);
    if (value != before) {
        if (auto written = write_json_file(folder, name, value); !written) {
            if (!aside.empty()) fs::remove(aside, error);
            return std::unexpected(written.error());
        }
    } else if (!aside.empty()) {
        fs::remove(file, error);
    }
    if (!aside.empty())
        log_warning("[main] " + file.string() + " is damaged and was kept as " + aside.string());
    return value;
}

}  // namespace kq
