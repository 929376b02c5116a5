#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace kq {

// Returns the bytes that a page has sent as "data". They can be binary, a list with a number for each byte,
// or such a list in an object: {"__bytes": [...]}. Only the lowest eight bits of each number are used.
// Returns nullopt if there are no such data.
std::optional<std::string> payload_bytes(const Json& payload);

}  // namespace kq
