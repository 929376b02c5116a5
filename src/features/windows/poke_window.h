#pragma once

#include "features/windows/windows.h"

namespace kq {

// The window that lists received pokes. Closing it only hides it, so that the next poke shows at once.

Json build_poke(const Json& payload, const std::string& server_name, std::int64_t now);
// False when it only repeats the newest one, less than two seconds later.
bool add_poke(std::vector<Json>& pokes, Json poke);

Task<> open_poke_window(Windows& windows, const IpcRequest& request);
Task<> prepare_poke_window(Windows& windows);  // hidden, for a fast first poke
void clear_pokes(Windows& windows);
void keep_pokes_on_top(Windows& windows);

}  // namespace kq
