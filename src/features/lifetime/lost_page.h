#pragma once

#include <functional>

#include "features/lifetime/quit.h"

namespace kq {

// The main window's page is where the user mutes himself, leaves and quits. When it is gone and does not come
// back within seconds, nobody shall hear him any longer, and the desktop asks what the page cannot.
class LostPage {
  public:
    LostPage(Windows& windows_, Quit& quit_) : windows(windows_), quit(quit_) {}

    std::function<void()> close_microphone;

    void follow_window_event(const WindowEvent& event);

  private:
    Task<> help();

    Windows& windows;
    Quit& quit;
    bool lost = false;
    bool asks = false;
};

}  // namespace kq
