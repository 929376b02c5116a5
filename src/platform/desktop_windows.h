#pragma once

#include <string>
#include <vector>

namespace kq {

struct DesktopWindow {
    std::string program;  // the path of its file; that of a Windows program as Windows writes it
    std::string title;
    bool operator==(const DesktopWindow&) const = default;
};

// The titled windows of other programs, the topmost first, minimised ones too. Any thread may call this. Each
// call reads the windows anew, and nothing runs between calls. Empty without an X server; Wayland shows only
// windows that use X.
std::vector<DesktopWindow> read_desktop_windows();

}  // namespace kq
