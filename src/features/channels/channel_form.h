#pragma once

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

// The form in which the pages describe a channel, as the channel properties of the protocol.
Result<Parameters> map_channel_properties(const Json& form);

// A channel id as the pages write it, "ch-12" or "12". A number gives "".
std::string channel_id_from_payload(const Json& payload, std::string_view key);

}  // namespace kq
