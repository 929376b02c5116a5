#pragma once

#include "features/files/transfers.h"
#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

// Answers the request "connection:upload-channel-file". Other features call this function with a request that
// they have made themselves. `start` only counts for files that come as bytes: those from the disk always
// wait for their turn.
Task<Json> upload_channel_file(TabRegistry& tabs, IpcRequest& request, Start start = Start::at_once);

// The "channelId" of a request: a number, or a text like "7" or "ch-7".
Result<std::int64_t> channel_id_arg(const Json& payload);

}  // namespace kq
