#pragma once

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace kq {

// A lock that allows only one process for each data folder. The first process holds the lock until it ends.
// If the user starts the program again, the new process passes its arguments on to the first one and ends.
class SingleInstance {
  public:
    static constexpr const char* lock_name = "talvori-kq.lock";  // in the data folder

    // Takes the lock, or passes the arguments on to the process that has it. Waits if that process is just
    // starting or ending. The lock is a file in `data_dir`, and also works across several sessions of the
    // user. `socket_name` is the socket on which this process listens for later starts. It is in a folder
    // that only the user can access.
    SingleInstance(const fs::path& data_dir, const fs::path& socket_name,
                   const std::vector<std::string>& arguments);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    enum class Role {
        first,
        handed_over,
        no_answer,
        // The lock is held by a process on another computer that shares the folder, or by one that this
        // process is not allowed to see.
        elsewhere,
    };
    Role role = Role::no_answer;

    // Call this if the process that has the lock does not answer (`Role::no_answer`). Asks that process to
    // end, and kills it if it does not.
    void end_first() const;

    // Only the process that has the lock (`Role::first`) may call this. Whenever the user starts the program
    // again, `second_start` is called in a separate thread with the arguments of the new process. This also
    // happens for processes that were started before this call, but after this process took the lock.
    // `second_start` returns false if this process is ending. The new process then waits for the lock.
    void listen(std::function<bool(std::vector<std::string> arguments)> second_start);
    void stop_listening();

  private:
    bool take_lock();
    pid_t lock_holder() const;  // the process that has the lock; 0 = none, or not visible to this process
    void open_socket_for_starts();
    bool write_socket_name();
    bool is_lock_in_place() const;
    void watch_lock();
    void keep_lock();
    // waits until the user starts the program again, and returns the connection to the new process; also
    // repairs the lock file
    int next_guest();
    bool hand_over(const std::vector<std::string>& arguments);
    // Handles later starts of the program, until no connection can be accepted. `errno` then contains the
    // reason.
    void accept_guests(const std::function<bool(std::vector<std::string>)>& second_start);

    int folder = -1;  // stays open even if the data folder is moved
    int lock = -1;
    int lock_changes = -1;  // reports when another program replaces, deletes or changes the lock file
    int rewrites_left = 10;
    std::string socket_name;
    int listener_socket = -1;
    std::jthread listener;
};

}  // namespace kq
