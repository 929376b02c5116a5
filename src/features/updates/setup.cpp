#include "features/updates/setup.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <optional>
#include <thread>
#include <vector>

#include "base/numbers.h"
#include "base/system_error.h"
#include "base/text.h"
#include "features/content/archives.h"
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

// What root does, given the archive, its SHA-256 and the name of the setup. It closes its output to tell that
// the setup begins.
constexpr char run_as_root[] = R"(set -e
folder=$(mktemp -d /var/tmp/talvori-kq-update.XXXXXXXX)
trap 'rm -rf "$folder"' EXIT
cp "$1" "$folder/archive"
echo "$2  $folder/archive" | sha256sum --check --status
mkdir "$folder/new"
tar -xf "$folder/archive" -C "$folder/new" --no-same-owner
chmod u+x "$folder/new/$3"
exec >/dev/null
"$folder/new/$3" /P /R /UPDATE
)";

// The exit code of a program that ends within a second; none = it goes on.
std::optional<int> early_end(pid_t process) {
    for (int i = 0; i < 20; ++i) {
        int status = 0;
        if (::waitpid(process, &status, WNOHANG) == process)
            return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    return {};
}

// Another user of the computer could name our folder, too, and run for ever. The login belongs to a process
// from its beginning, also when it gets the administrator's rights.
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

Result<> start_setup(const fs::path& setup, const std::optional<PackedSetup>& for_all) {
    // It asks nothing, starts the program again, and knows that there is one already.
    std::vector<std::string> words{setup, "/P", "/R", "/UPDATE"};
    if (for_all)
        words = {"pkexec",        "/bin/sh",       "-c", run_as_root, "talvori-kq-update", for_all->archive,
                 for_all->digest, setup.filename()};
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    // Closed at the moment when the setup begins, or when nothing comes of it.
    int pipe[2];
    if (::pipe2(pipe, O_CLOEXEC) != 0) return system_error();
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // Nothing of ours, which would be gone in the middle of its work.
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&files, stream, "/dev/null", O_RDWR, 0);
    if (for_all) posix_spawn_file_actions_adddup2(&files, pipe[1], STDOUT_FILENO);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_setsigmask(&attributes, &none);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(&attributes,
                             POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    pid_t process = 0;
    int error = ::posix_spawnp(&process, arguments[0], &files, &attributes, arguments.data(), environ);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    ::close(pipe[1]);
    pollfd begins{.fd = pipe[0], .events = 0};
    if (error == 0) ::poll(&begins, 1, -1);
    ::close(pipe[0]);

    constexpr int dismissed = 126, refused = 127;  // of pkexec
    auto not_started = [](const std::string& why) {
        return fail("failure.updateNotStarted", {{"reason", why}});
    };
    if (error != 0) return not_started(words[0] + ": " + std::generic_category().message(error));
    auto code = early_end(process);
    if (for_all && (code == dismissed || code == refused)) return fail("failure.updateRights");
    if (code.value_or(0) != 0) return not_started(std::to_string(*code));
    return {};
}

bool is_at_work(const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator process("/proc", error), end; !error && process != end;
         process.increment(error))
        if (read_file(process->path() / "cmdline").value_or("").contains(folder.string() + "/") &&
            is_ours(process->path()))
            return true;
    return false;
}

bool is_installed_for_all() {
    return ::access(program_file().parent_path().c_str(), W_OK) != 0;
}

}  // namespace kq
