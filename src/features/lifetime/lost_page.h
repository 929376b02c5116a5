#pragma once

#include <functional>

#include "features/lifetime/quit.h"

namespace kq {

// Acts when the page of the main window has crashed. Without that page the user cannot mute the microphone,
// leave servers or quit. If the page does not come back within seconds, this closes the microphone, and the
// desktop shows a dialog in place of the page.
class LostPage {
  public:
    LostPage(Windows& windows_, Quit& quit_) : windows(windows_), quit(quit_) {}

    std::function<void()> close_microphone;

    void follow_window_event(const WindowEvent& event);

  private:
    Task<> replace_page();

    Windows& windows;
    Quit& quit;
    bool lost = false;
    bool asks = false;
};

}  // namespace kq
