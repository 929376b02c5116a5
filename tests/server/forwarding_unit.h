#pragma once

#include <functional>
#include <string>
#include <thread>

#include "base/json.h"
#include "runtime/runtime.h"

namespace kq {

// Starts the child process that forwards pictures and sound, see forwarding.mjs. The destructor ends the
// process.
class ForwardingUnit {
  public:
    ForwardingUnit(Runtime& runtime, const std::string& script, std::function<void(Json)> heard);
    ~ForwardingUnit();
    void tell(const Json& order);

  private:
    int orders = -1;
    pid_t process = 0;
    std::thread reader;
};

}  // namespace kq
