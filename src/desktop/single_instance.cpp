#include "desktop/single_instance.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstring>

#include "base/json.h"
#include "base/log.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 10s;  // who ends says good-bye to all servers first
constexpr std::size_t most_bytes = 1 << 20;

sockaddr_un address_of(const std::string& name) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    name.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
}

int open_socket() {
    return ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
}

// Neither side waits for ever for the other.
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

}  // namespace

SingleInstance::SingleInstance(const fs::path& data_dir, const fs::path& door_name,
                               const std::vector<std::string>& arguments)
    : lock(open((data_dir / lock_name).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
    for (auto end = std::chrono::steady_clock::now() + patience; std::chrono::steady_clock::now() < end;
         std::this_thread::sleep_for(20ms)) {
        bool is_free = take_place();
        // Not every disk knows locks: there only the answer tells that somebody is here.
        bool is_known = is_free || errno == EWOULDBLOCK;
        if (!is_free && hand_over(arguments, door_name)) {
            role = Role::handed_over;
            return;
        }
        if (is_free || !is_known) {
            role = Role::first;
            open_door(door_name);
            return;
        }
    }
}

SingleInstance::~SingleInstance() {
    stop_listening();
    if (lock >= 0) close(lock);
}

void SingleInstance::stop_listening() {
    if (door < 0) return;
    listener.request_stop();
    shutdown(door, SHUT_RDWR);  // ends the waiting in accept
    if (listener.joinable()) listener.join();
    close(std::exchange(door, -1));
}

// The lock ends with the process, whatever end that takes.
bool SingleInstance::take_place() {
    return lock < 0 || flock(lock, LOCK_EX | LOCK_NB) == 0;
}

// The locked file tells where the door is: a start in another session would not find it.
void SingleInstance::open_door(const std::string& name) {
    door = open_socket();
    auto address = address_of(name);
    unlink(address.sun_path);
    if (bind(door, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || ::listen(door, 16) != 0 ||
        ftruncate(lock, 0) != 0 || pwrite(lock, name.data(), name.size(), 0) != ssize_t(name.size()))
        log_warning("[main] later starts cannot be heard: " + std::string(strerror(errno)));
}

bool SingleInstance::hand_over(const std::vector<std::string>& arguments, std::string door_name) {
    char name[sizeof(sockaddr_un::sun_path)];
    auto length = pread(lock, name, sizeof name, 0);
    // A full disk has not kept it. Then the first one is found from the same session alone.
    if (length > 0) door_name.assign(name, std::size_t(length));
    int socket = open_socket();
    limit_waiting(socket, patience);
    auto address = address_of(door_name);
    std::string text = json_text(arguments);
    bool taken = connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
                 send(socket, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size()) &&
                 shutdown(socket, SHUT_WR) == 0 && read_all(socket) == "taken";
    close(socket);
    return taken;
}

void SingleInstance::listen(std::function<bool(std::vector<std::string>)> second_start) {
    listener = std::jthread([this, second_start = std::move(second_start)](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(100ms)) {
            accept_guests(second_start);
            // With all file handles in use, or a guest who has gone again, it is closed only for the moment.
            if (errno == EINVAL || errno == EBADF) break;
        }
    });
}

void SingleInstance::accept_guests(const std::function<bool(std::vector<std::string>)>& second_start) {
    for (int guest; (guest = accept4(door, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(guest)) {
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
