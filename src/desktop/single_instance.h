#pragma once

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace kq {

// A single-instance lock: only one process runs for each data folder. The first one holds the lock until it
// ends; a later start hands its arguments over to it.
class SingleInstance {
  public:
    static constexpr const char* lock_name = "talvori-kq.lock";  // in the data folder

    // Takes the lock, or hands the arguments over to the process that has it. Waits for a process that is
    // just starting or ending. The lock is a file in `data_dir`, and counts for all sessions of the user.
    // `door_name` is the socket on which this process hears of later starts. It is in a folder that belongs
    // to the user alone.
    SingleInstance(const fs::path& data_dir, const fs::path& door_name,
                   const std::vector<std::string>& arguments);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    enum class Role {
        first,
        handed_over,
        no_answer,
        // The lock is held on another computer that shares the folder, or by a process that we may not see.
        elsewhere,
    };
    Role role = Role::no_answer;

    // After `no_answer`: ends the process that has the lock, in good order or by force.
    void end_first() const;

    // Only for `Role::first`: reports later starts, also those since this process took the lock.
    // `second_start` is called on a thread of its own. If it returns false, since this process is about to
    // end, the later start waits for the lock.
    void listen(std::function<bool(std::vector<std::string> arguments)> second_start);
    void stop_listening();

  private:
    bool take_place();
    pid_t first() const;  // the process that has the lock, as the kernel tells; 0 = none that we may see
    void open_door();
    bool write_door_name();
    bool is_lock_in_place() const;
    void watch_lock();
    void keep_place();
    int next_guest();  // waits for a later start, and keeps the lock file in place meanwhile
    bool hand_over(const std::vector<std::string>& arguments);
    // Serves later starts until the socket accepts no more; errno says why.
    void accept_guests(const std::function<bool(std::vector<std::string>)>& second_start);

    int folder = -1;  // the data folder, even if it is moved
    int lock = -1;
    int lock_changes = -1;  // tells when somebody else replaces, removes or writes the locked file
    int rewrites_left = 10;
    std::string door_name;
    int door = -1;
    std::jthread listener;
};

}  // namespace kq
