#pragma once

#include "features/plugins/plugins.h"
#include "features/windows/windows.h"

namespace kq {

// Serves calls about the plugin's own windows: "window.open" and "window.action". The windows show pages of
// programs on this computer, usually those that the plugin serves itself. The plugin hears of their events as
// "__window".
void serve_window_calls(Plugins& plugins, Windows& windows);

}  // namespace kq
