#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace kq {

// The bytes that a page sends as "data": binary, or a list with one number for each byte, of which the low
// eight bits count; also wrapped, {"__bytes": [...]}. None when it sends no such thing.
std::optional<std::string> payload_bytes(const Json& payload);

}  // namespace kq
