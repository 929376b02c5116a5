#include "desktop/single_instance.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>
#include <fstream>
#include <sstream>

#include "base/json.h"
#include "base/log.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// how long to wait for the other process; it may be ending, and first has to log out of all servers
constexpr auto patience = 10s;
constexpr std::size_t most_bytes = 1 << 20;

sockaddr_un address_of(const std::string& name) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    name.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

int open_socket() {
    return ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

// Sets a timeout for reading, so that this process does not wait for the other one for ever.
void limit_waiting(int socket, std::chrono::seconds limit) {
    timeval time{.tv_sec = limit.count(), .tv_usec = 0};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof time);
}

std::string read_all(int socket) {
    std::string text;
    char piece[4096];
    for (ssize_t size; text.size() < most_bytes && (size = recv(socket, piece, sizeof piece, 0)) > 0;)
        text.append(piece, static_cast<std::size_t>(size));
    return text;
}

// Returns the other process that has locked this file; 0 = unknown.
pid_t holder_of(int lock) {
    const fs::path own = "/proc/self/fd/" + std::to_string(lock);
    std::ifstream locks("/proc/locks");
    // Each line describes a lock, like "1: FLOCK  ADVISORY  WRITE 4711 08:01:9876 0 EOF": 4711 is the
    // process, 08:01 the disk and 9876 the file. For some disks, the system reports another number when a
    // program asks for the file's disk. So do not compare these numbers, but look for the file among the open
    // files of the process.
    for (std::string line, number, kind, mode, access; std::getline(locks, line);) {
        pid_t process = 0;
        std::istringstream(line) >> number >> kind >> mode >> access >> process;
        if (kind != "FLOCK" || process == getpid()) continue;
        std::error_code error, ignored;
        fs::directory_iterator file("/proc/" + std::to_string(process) + "/fd", error);
        for (; !error && file != fs::directory_iterator(); file.increment(error))
            if (fs::equivalent(file->path(), own, ignored)) return process;
    }
    return 0;
}

}  // namespace

SingleInstance::SingleInstance(const fs::path& data_dir, const fs::path& socket_name,
                               const std::vector<std::string>& arguments)
    : folder(open(data_dir.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)),
      lock(openat(folder, lock_name, O_RDWR | O_CREAT | O_CLOEXEC, 0600)),
      socket_name(socket_name) {
    for (auto end = std::chrono::steady_clock::now() + patience; std::chrono::steady_clock::now() < end;
         std::this_thread::sleep_for(20ms)) {
        bool is_free = take_lock();
        // Some disks do not support locks. The program then only knows that another process is running if
        // that process answers.
        bool is_known = is_free || errno == EWOULDBLOCK;
        if (!is_free && hand_over(arguments)) {
            role = Role::handed_over;
            return;
        }
        if (is_free || !is_known) {
            role = Role::first;
            open_socket_for_starts();
            return;
        }
    }
    if (lock_holder() == 0 && !take_lock()) role = Role::elsewhere;
}

SingleInstance::~SingleInstance() {
    stop_listening();
    for (int file : {lock_changes, lock, folder})
        if (file >= 0) close(file);
}

void SingleInstance::stop_listening() {
    if (listener_socket < 0) return;
    listener.request_stop();
    shutdown(listener_socket, SHUT_RDWR);  // ends the thread's wait for connections
    if (listener.joinable()) listener.join();
    close(std::exchange(listener_socket, -1));
}

// The system releases the lock when the process ends, even if it crashes.
bool SingleInstance::take_lock() {
    return lock < 0 || flock(lock, LOCK_EX | LOCK_NB) == 0;
}

// If the user starts the program again, the new process connects to this socket. The socket's name is written
// into the lock file, because a process in another session could not find the socket otherwise.
void SingleInstance::open_socket_for_starts() {
    listener_socket = open_socket();
    auto address = address_of(socket_name);
    unlink(address.sun_path);
    if (bind(listener_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        ::listen(listener_socket, 16) != 0 || ftruncate(lock, 0) != 0 || !write_socket_name())
        log_warning("[main] later starts cannot be heard: " + std::string(strerror(errno)));
    lock_changes = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
    watch_lock();
    keep_lock();  // another program may have replaced the lock file before `watch_lock` was called
}

bool SingleInstance::write_socket_name() {
    const auto size = ssize_t(socket_name.size());
    return pwrite(lock, socket_name.data(), socket_name.size(), 0) == size && ftruncate(lock, size) == 0;
}

void SingleInstance::watch_lock() {
    const auto file = "/proc/self/fd/" + std::to_string(lock);
    inotify_add_watch(lock_changes, file.c_str(), IN_ATTRIB | IN_MOVE_SELF | IN_MODIFY);
}

bool SingleInstance::is_lock_in_place() const {
    struct stat own{}, named{};
    return fstat(lock, &own) == 0 && fstatat(folder, lock_name, &named, 0) == 0 &&
           own.st_dev == named.st_dev && own.st_ino == named.st_ino;
}

// Another program may replace the lock file, for example a backup program, or one that syncs folders between
// computers. This function then locks the new file. Otherwise, if the user started the program again, the new
// process would not find this one.
void SingleInstance::keep_lock() {
    for (int tries = 0; tries < 10 && !is_lock_in_place(); ++tries) {
        int file = openat(folder, lock_name, O_RDWR | O_CREAT | O_CLOEXEC, 0600);
        if (file < 0) return;  // the whole folder was deleted or unmounted
        close(std::exchange(lock, file));
        watch_lock();
        if (!take_lock() && errno == EWOULDBLOCK) return log_warning("[main] another start took the place");
    }
    char name[sizeof(sockaddr_un::sun_path)];
    const auto length = pread(lock, name, sizeof name, 0);
    if (length >= 0 && std::string_view(name, std::size_t(length)) == socket_name) return;
    // The lock file no longer contains the name of this process's socket, so write it again. The number of
    // rewrites is limited: if two computers share the folder, each would overwrite the other's socket name
    // for ever.
    if (rewrites_left > 0 && write_socket_name()) --rewrites_left;
}

bool SingleInstance::hand_over(const std::vector<std::string>& arguments) {
    char name[sizeof(sockaddr_un::sun_path)];
    auto length = pread(lock, name, sizeof name, 0);
    // The lock file contains the name of the first process's socket, unless the disk was full. Without that
    // name, a new process can find the first one only in the same session.
    const auto address = address_of(length > 0 ? std::string(name, std::size_t(length)) : socket_name);
    int socket = open_socket();
    limit_waiting(socket, patience);
    std::string text = json_text(arguments);
    bool taken = connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
                 send(socket, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size()) &&
                 shutdown(socket, SHUT_WR) == 0 && read_all(socket) == "taken";
    close(socket);
    return taken;
}

pid_t SingleInstance::lock_holder() const {
    // Read the system's list of locks several times. While other programs lock and unlock files, an entry is
    // sometimes missing.
    for (int looks = 0; looks < 10; ++looks)
        if (pid_t process = holder_of(lock)) return process;
    return 0;
}

void SingleInstance::end_first() const {
    const pid_t process = lock_holder();
    const int end = process > 0 ? int(syscall(SYS_pidfd_open, process, 0)) : -1;
    if (end < 0) return;
    for (int signal : {SIGTERM, SIGKILL}) {
        // Do not send a signal if the process no longer has the lock. It may have ended, and its process id
        // may already belong to another process.
        if (lock_holder() != process) break;
        syscall(SYS_pidfd_send_signal, end, signal, nullptr, 0);
        pollfd news{end, POLLIN, 0};
        if (poll(&news, 1, 5000) > 0) break;
    }
    close(end);
}

void SingleInstance::listen(std::function<bool(std::vector<std::string>)> second_start) {
    listener = std::jthread([this, second_start = std::move(second_start)](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(100ms)) {
            accept_guests(second_start);
            // These two errors mean that the socket is closed. All others are temporary: for example, no file
            // descriptor is free, or the client has already disconnected.
            if (errno == EINVAL || errno == EBADF) break;
        }
    });
}

int SingleInstance::next_guest() {
    for (;;) {
        pollfd sources[]{{listener_socket, POLLIN, 0}, {lock_changes, POLLIN, 0}};
        poll(sources, std::size(sources), -1);
        if (sources[1].revents) {
            // The lock file was changed or deleted. Perhaps another program is deleting the whole folder, and
            // a new lock file would disturb that. So wait before `keep_lock` creates the file again.
            std::this_thread::sleep_for(300ms);
            char news[4096];
            while (read(lock_changes, news, sizeof news) > 0) {
            }
            keep_lock();
        }
        if (sources[0].revents) return accept4(listener_socket, nullptr, nullptr, SOCK_CLOEXEC);
    }
}

void SingleInstance::accept_guests(const std::function<bool(std::vector<std::string>)>& second_start) {
    for (int guest; (guest = next_guest()) >= 0; close(guest)) {
        limit_waiting(guest, 1s);
        auto arguments = parse_json(read_all(guest));
        if (!arguments || !arguments->is_array()) continue;
        std::vector<std::string> texts;
        for (const Json& argument : *arguments)
            if (argument.is_string()) texts.push_back(argument);
        if (second_start(std::move(texts))) send(guest, "taken", 5, MSG_NOSIGNAL);
    }
}

}  // namespace kq
