#pragma once

#include "features/windows/windows.h"

namespace kq {

// The window in which the user writes a channel's description. It only hands the text to the other pages, as
// a preview while he writes and once more when he is done; the page that asked for it tells the server.

// What the window opens with. `connection` is the tab that it is for, "" = none.
Json description_state(const Json& payload, const std::string& connection);
std::string description_route(const Json& state, std::uint64_t revision);

Task<> open_description_window(Windows& windows, const IpcRequest& request);
Result<> preview_description(Windows& windows, const Json& payload);
Result<> apply_description(Windows& windows, const Json& payload);  // closes the window
void end_description_preview(Windows& windows);
void forget_description(Windows& windows);  // the window is gone

}  // namespace kq
