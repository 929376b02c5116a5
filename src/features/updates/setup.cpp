#include "features/updates/setup.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "base/descriptor.h"
#include "base/numbers.h"
#include "base/start_program.h"
#include "base/system_error.h"
#include "base/text.h"
#include "features/content/archives.h"
#include "features/lifetime/lifetime.h"
#include "platform/desktop_entry.h"

namespace kq {
namespace {

Result<fs::path> find_setup_file(const fs::path& folder) {
    std::vector<fs::path> found;
    for (const auto& entry : fs::directory_iterator(folder))
        if (entry.symlink_status().type() == fs::file_type::regular &&
            ascii_lower(entry.path().filename().string()).starts_with("talvorikq-setup"))
            found.push_back(entry.path());
    if (found.empty()) return fail("failure.updateSetupMissing");
    if (found.size() > 1) return fail("failure.updateSetups");
    fs::permissions(found[0], fs::perms::owner_all);
    return found[0];
}

// Waits up to a second for a process to end. Returns its exit code, or nullopt if it is still running.
std::optional<int> wait_for_early_exit(pid_t process) {
    for (int i = 0; i < 20; ++i) {
        int status = 0;
        if (::waitpid(process, &status, WNOHANG) == process)
            return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return {};
}

std::unexpected<Error> not_started(const std::string& why) {
    return fail("failure.updateNotStarted", {{"reason", std::string(trim(why))}});
}

struct Pipe {
    Descriptor out, in;
};

Result<Pipe> make_pipe() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return system_error();
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

// Reads from the pipe until all its writers have closed it, or until `most` bytes have arrived.
std::string read_all(const Descriptor& pipe, std::size_t most = 10'000) {
    std::string text(most, '\0');
    std::size_t length = 0;
    for (ssize_t more = 0; length < most; length += more) {
        more = ::read(pipe.number, text.data() + length, most - length);
        if (more < 0 && errno == EINTR)
            more = 0;
        else if (more <= 0)
            break;
    }
    return text.substr(0, length);
}

Result<pid_t> start_apart(std::vector<std::string> words, Streams streams) {
    auto process = start_program(std::move(words), streams);
    return process ? process : not_started(process.error().text);
}

// This shell script starts the program again after an installation, no matter whether a new version was
// installed. It runs with the user's rights, because the program needs the user's screen and sound. Its
// steps:
// 1. It reads the installation's error message from the standard input, until the installation has ended.
// 2. It waits until the old process of the program has ended, but at most 90 seconds.
// 3. It starts the program. If the old process still runs, the new process passes the result to it.
// Arguments: the program's path, the id of the old process, and "--update-end=", to which the script appends
// the error message.
constexpr char start_anew[] = R"(reason=$(head -c 9999; cat >/dev/null)
timeout 90 tail --pid="$1" -f /dev/null
exec "$0" "$2$reason")";

fs::path update_helper() {
    return program_file().parent_path().parent_path() / "libexec/talvori-kq/install-update";
}

// Whether the user has started this process, perhaps with administrator's rights. The system remembers for
// each process which user had logged in. Processes of other users are ignored. Otherwise another user could
// block updates for ever, with a process whose command line contains the path of our folder.
bool is_ours(const fs::path& process) {
    auto login = [](const fs::path& folder) { return read_file(folder / "loginuid").value_or(""); };
    auto status = read_file(process / "status").value_or("");
    auto user = status.substr(std::min(status.size(), status.find("\nUid:\t") + 6));
    auto number = parse_integer<uid_t>(std::string_view(user).substr(0, user.find('\t')));
    return (number == ::getuid() || number == 0U) && login(process) == login("/proc/self");
}

}  // namespace

Result<fs::path> unpack_update(std::string_view archive, const fs::path& folder) {
    TRY(unpack_archive_bytes(archive, folder, {.program = true}));
    auto setup = find_setup_file(folder);
    std::error_code ignored;
    if (!setup) fs::remove_all(folder, ignored);
    return setup;
}

Result<> start_setup(const fs::path& setup) {
    // With these arguments the setup program asks no questions, replaces the installed version, and starts
    // the program afterwards.
    auto process = TRY(start_apart({setup, "/P", "/R", "/UPDATE"}, {}));
    auto code = wait_for_early_exit(process);
    return code.value_or(0) == 0 ? Result<>() : not_started(std::to_string(*code));
}

Result<> install_for_all(const fs::path& archive, const std::string& version, const std::string& signature) {
    auto begins = TRY(make_pipe()), reason = TRY(make_pipe());
    const Descriptor packed{::open(archive.c_str(), O_RDONLY | O_CLOEXEC)};
    if (packed.number < 0) return system_error();
    auto process = TRY(start_apart({"pkexec", update_helper(), version, signature},
                                   {packed.number, begins.in.number, reason.in.number}));
    begins.in.close();
    reason.in.close();
    if (read_all(begins.out, 1).empty()) {             // the helper has not printed "begin": it has failed
        constexpr int dismissed = 126, refused = 127;  // exit codes of pkexec
        auto words = read_all(reason.out);
        int status = 0;
        ::waitpid(process, &status, 0);
        if (WIFEXITED(status) && WEXITSTATUS(status) == refused && words.contains("authentication agent"))
            return fail("failure.updateAgent");
        if (WIFEXITED(status) && (WEXITSTATUS(status) == dismissed || WEXITSTATUS(status) == refused))
            return fail("failure.updateRights");
        if (words.contains("No space left on device")) return system_error(ENOSPC);
        return not_started(words);
    }
    TRY(start_apart(
        {"/bin/sh", "-c", start_anew, program_file(), std::to_string(::getpid()), std::string(update_end)},
        {reason.out.number}));
    return {};
}

bool is_installed_for_all() {
    struct stat helper{};
    return ::stat(update_helper().c_str(), &helper) == 0 && helper.st_uid == 0;
}

bool is_locked(const fs::path& file) {
    struct stat found{};
    return ::stat(file.c_str(), &found) == 0 &&
           read_file("/proc/locks")
               .value_or("")
               .contains(
                   fmt::format(" {:02x}:{:02x}:{} ", major(found.st_dev), minor(found.st_dev), found.st_ino));
}

bool is_folder_in_use(const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator process("/proc", error), end; !error && process != end;
         process.increment(error))
        if (read_file(process->path() / "cmdline").value_or("").contains(folder.string() + "/") &&
            is_ours(process->path()))
            return true;
    return false;
}

}  // namespace kq
