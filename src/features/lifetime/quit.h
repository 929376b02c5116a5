#pragma once

#include "features/windows/windows.h"

namespace kq {

// When the program ends: not without asking while the user is on a server.
class Quit {
  public:
    explicit Quit(Windows& windows_) : windows(windows_) {}

    // The user closes the main window or chooses "Quit". The pages are asked while a tab is connected or
    // about to be; a page that cannot answer is not.
    void request();
    void answer(bool quit);
    void leave();  // without asking
    bool is_leaving() const { return leaving; }

    void follow_window_event(const WindowEvent& event);

  private:
    Windows& windows;
    bool page_answers = false;
    bool asked = false;
    bool leaving = false;
};

}  // namespace kq
