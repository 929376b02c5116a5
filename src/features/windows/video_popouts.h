#pragma once

#include <memory>

#include "features/windows/windows.h"

namespace kq {

// The windows that the main window's page opens with window.open and draws into. As long as such a window has
// no title of its own it shows a channel's video, and the main window's page can direct it.

bool is_video_popout(std::string_view label);
std::shared_ptr<const WindowOptions> video_popout_options();

void add_video_popout(Windows& windows, std::string label);
void name_video_popout(Windows& windows, const std::string& label, std::string_view title);
void tell_video_window_state(Windows& windows, std::string label);

// "app:set-channel-video-window-mode": carries out the action and answers what the newest pop-out looks like.
Task<Json> direct_video_window(Windows& windows, std::string window, std::string action);

}  // namespace kq
