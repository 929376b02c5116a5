#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <mutex>
#include <optional>
#include <regex>
#include <system_error>
#include <vector>

#include "base/log.h"

namespace kq {
namespace {

std::unexpected<Error> system_error(int code) {
    return fail(std::generic_category().message(code));
}

struct Descriptor {
    int number;
    ~Descriptor() {
        if (number >= 0) ::close(number);
    }
};

// Gives a damaged file a second name, over no earlier file. Under the first one it stays until something
// better takes its place: on a full disk that may be never.
Result<fs::path> keep_aside(const fs::path& file) {
    auto seconds =
        std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch());
    for (auto number = seconds.count();; ++number) {
        fs::path aside = file;
        aside += ".damaged-" + std::to_string(number);
        std::error_code error;
        if (fs::exists(aside, error)) continue;
        fs::create_hard_link(file, aside, error);
        if (error) fs::copy_file(file, aside, error);  // not every disk has links
        if (error) return fail(error.message());
        return aside;
    }
}

// Without `rights` the file gets those that the user's new files have.
Result<> replace_file(const fs::path& file, std::string_view content, std::optional<mode_t> rights) {
    static std::atomic<unsigned> counter{0};
    fs::path beside = file;
    beside += ".new-" + std::to_string(::getpid()) + "-" + std::to_string(counter++);
    int error = 0;
    {
        const int how = O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC;
        Descriptor output{::open(beside.c_str(), how, rights ? 0600 : 0666)};
        if (output.number < 0) return system_error(errno);
        if (rights && ::fchmod(output.number, *rights) != 0) error = errno;
        while (!content.empty() && !error) {
            auto count = ::write(output.number, content.data(), content.size());
            if (count >= 0)
                content.remove_prefix(std::size_t(count));
            else if (errno != EINTR)
                error = errno;
        }
        if (!error && ::fdatasync(output.number) != 0) error = errno;
    }
    if (!error && ::rename(beside.c_str(), file.c_str()) != 0) error = errno;
    if (!error) return {};
    ::unlink(beside.c_str());
    return system_error(error);
}

}  // namespace

Result<std::string> read_file(const fs::path& file, std::uint64_t limit) {
    Descriptor input{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (input.number < 0) return system_error(errno);
    struct stat info{};
    if (::fstat(input.number, &info) != 0) return system_error(errno);
    if (!S_ISREG(info.st_mode)) return system_error(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
    if (std::uint64_t(info.st_size) > limit) return system_error(EFBIG);

    std::string content;
    char piece[65536];
    for (;;) {
        auto count = ::read(input.number, piece, sizeof piece);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return system_error(errno);
        if (count == 0) return content;
        content.append(piece, std::size_t(count));
        if (content.size() > limit) return system_error(EFBIG);
    }
}

Result<> write_document(const fs::path& file, std::string_view content) {
    std::error_code error;
    fs::path target = fs::canonical(file, error);  // fails for a new file, and for a link that leads nowhere
    struct stat info{};
    if (error || ::stat(target.c_str(), &info) != 0) return replace_file(file, content, {});
    if (!S_ISREG(info.st_mode)) return system_error(EINVAL);
    return replace_file(target, content, info.st_mode & 0777);
}

Result<> write_file(const fs::path& file, std::string_view content) {
    return replace_file(file, content, 0600);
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
    std::error_code error;
    fs::create_directories(folder, error);
    return write_file(folder / name, json_text(value, true) + "\n");
}

Result<Json> update_json_file(const fs::path& folder, std::string_view name,
                              const std::function<void(Json&)>& change,
                              const std::function<bool(const Json&)>& expected) {
    static std::mutex files;
    std::lock_guard lock(files);

    Json value;
    std::error_code error;
    fs::path file = folder / name, aside;
    if (fs::exists(file, error)) {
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
