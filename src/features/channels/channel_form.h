#pragma once

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// Translates the form in which pages describe a channel into the protocol's channel properties.
Result<Parameters> map_channel_properties(const Json& form);

// Reads a channel's id from a request, where it is "ch-12" or "12"; returns "12". If it is a JSON number,
// returns "".
std::string channel_id_from_payload(const Json& payload, std::string_view key);

}  // namespace kq
