#pragma once

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace kq {

// The program runs once for each place where it keeps its data. The first start keeps the place until it
// ends; a later one hands its arguments over to it.
class SingleInstance {
  public:
    static constexpr const char* lock_name = "talvori-kq.lock";  // in the folder of the data

    // Takes the place, or gives the arguments to who has it; waits for one who is just coming or going.
    // The folder of the data is locked, for all sessions of the user; `door_name` is where this one hears of
    // later starts, in a folder that belongs to the user alone.
    SingleInstance(const fs::path& data_dir, const fs::path& door_name,
                   const std::vector<std::string>& arguments);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    enum class Role {
        first,
        handed_over,
        no_answer,
        elsewhere,  // on another computer that has the folder, or out of our sight on this one
    };
    Role role = Role::no_answer;

    // After no_answer: ends the process that has the place, in good order or by force.
    void end_first() const;

    // Only the first: hears of later starts, also of those since it took the place. Called on a thread of its
    // own. A start that is not taken, since this one is about to end, waits for the place.
    void listen(std::function<bool(std::vector<std::string> arguments)> second_start);
    void stop_listening();

  private:
    bool take_place();
    pid_t first() const;  // who has the place, as the kernel tells; 0 = nobody that we may see
    void open_door();
    bool write_door_name();
    bool is_lock_in_place() const;
    void watch_lock();
    void keep_place();
    int next_guest();  // keeps the place meanwhile
    bool hand_over(const std::vector<std::string>& arguments);
    // Until the door gives none; errno says why.
    void accept_guests(const std::function<bool(std::vector<std::string>)>& second_start);

    int folder = -1;  // of the data, wherever it is moved
    int lock = -1;
    int lock_changes = -1;  // tells when somebody else replaces, removes or writes the locked file
    int rewrites_left = 10;
    std::string door_name;
    int door = -1;
    std::jthread listener;
};

}  // namespace kq
