#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/result.h"

namespace kq {

struct Streams {
    int in = -1, out = -1, errors = -1;  // file descriptors; -1 = /dev/null
};

// Starts a program that keeps running if this one ends. It inherits only `streams`, and none of our other
// open files.
Result<pid_t> start_program(std::vector<std::string> words, Streams streams = {});

}  // namespace kq
