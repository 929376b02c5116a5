#pragma once

#include <memory>

#include "features/windows/windows.h"

namespace kq {

// The windows that the main window's page opens with window.open and draws into. As long as such a window has
// no title of its own it shows a channel's video, and the main window's page can direct it.

std::shared_ptr<const WindowOptions> video_popout_options(const Windows& windows);

void add_video_popouts(Router& router, Windows& windows);

}  // namespace kq
