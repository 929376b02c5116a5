#pragma once

#include "features/plugins/plugins.h"
#include "features/windows/windows.h"

namespace kq {

// Calls about the plugin's own windows: "window.open" and "window.action". They show pages of programs on
// this computer, as a rule those that the plugin serves itself. It hears of them as the event "__window".
void serve_window_calls(Plugins& plugins, Windows& windows);

}  // namespace kq
