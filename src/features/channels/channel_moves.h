#pragma once

#include "base/result.h"
#include "session/records.h"

namespace kq {

struct ChannelMove {
    std::int64_t channel = 0;
    std::int64_t parent = 0;  // 0 = top level
    std::int64_t order = 0;   // id of the sibling above, 0 = first
    bool operator==(const ChannelMove&) const = default;
};

// Plans the moves that put the channels ("ch-5") next to each other, in the given order. `mode` is "before"
// or "after" the target; any other mode puts them inside the target. A channel is never moved into itself.
// Subchannels move together with their parent.
Result<std::vector<ChannelMove>> plan_channel_moves(const RecordList& channels,
                                                    const std::vector<std::string>& ids,
                                                    std::string_view target, std::string_view mode);

}  // namespace kq
