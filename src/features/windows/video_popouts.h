#pragma once

#include <memory>

#include "features/windows/windows.h"

namespace kq {

// Pop-out windows: the main window's page opens them with `window.open` and draws into them. A pop-out
// without a title of its own shows a channel's video. The main window's page can control such a pop-out, for
// example switch it to full screen.

std::shared_ptr<const WindowOptions> video_popout_options(const Windows& windows);

void add_video_popouts(Router& router, Windows& windows);

}  // namespace kq
