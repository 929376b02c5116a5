#pragma once

#include <memory>

#include "features/windows/windows.h"

namespace kq {

// Pop-out windows: the main window's page opens them with `window.open` and draws into them. While such a
// window has no title of its own, it shows a channel's video, and the main window's page can control it.

std::shared_ptr<const WindowOptions> video_popout_options(const Windows& windows);

void add_video_popouts(Router& router, Windows& windows);

}  // namespace kq
