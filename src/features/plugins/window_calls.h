#pragma once

#include "features/plugins/plugins.h"
#include "features/windows/windows.h"

namespace kq {

// Serves calls about the plugin's own windows: "window.open" and "window.action". The windows show pages of
// programs on this computer, usually pages that the plugin serves itself. The plugin gets the event
// "__window" when something happens to a window.
void serve_window_calls(Plugins& plugins, Windows& windows);

}  // namespace kq
