#pragma once

#include <cstdint>
#include <string>

namespace kq {

std::int64_t unix_milliseconds();  // the current time; 0 if the clock is before 1970
std::string random_uuid();         // version 4: 36 lower-case characters

}  // namespace kq
