#pragma once

#include <string>
#include <vector>

namespace kq {

struct DesktopWindow {
    std::string program;  // path of the program's file; Windows programs have a Windows path
    std::string title;
    bool operator==(const DesktopWindow&) const = default;
};

// Returns the windows of other programs that have a title, also minimised ones, the topmost first.
// Thread-safe. Each call reads all windows again, and nothing runs in the background. Without an X server the
// list is empty. On Wayland it contains only windows that use X.
std::vector<DesktopWindow> read_desktop_windows();

}  // namespace kq
