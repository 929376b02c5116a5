#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/result.h"

namespace kq {

struct Streams {
    int in = -1, out = -1, errors = -1;  // -1 = nothing
};

// Starts a program that goes on when this one ends, with nothing that is open here but these.
Result<pid_t> start_program(std::vector<std::string> words, Streams streams = {});

}  // namespace kq
