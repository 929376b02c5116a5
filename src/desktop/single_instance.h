#pragma once

#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/files.h"

namespace kq {

// The program runs once per user. The first start keeps the place until it ends; a later one hands its
// arguments over to it.
class SingleInstance {
  public:
    // Takes the place, or gives the arguments to who has it; waits a few seconds for one who is just coming
    // or going. `folder` belongs to the user alone.
    SingleInstance(const fs::path& folder, const std::vector<std::string>& arguments);
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    enum class Role { first, handed_over, no_answer };
    Role role = Role::no_answer;

    // Only the first: hears of later starts, also of those since it took the place. Called on a thread of its
    // own.
    void listen(std::function<void(std::vector<std::string> arguments)> second_start);

  private:
    bool take_place(const std::string& name);
    bool hand_over(const std::string& name, const std::vector<std::string>& arguments);

    int lock = -1;
    int door = -1;
    std::thread listener;
};

}  // namespace kq
