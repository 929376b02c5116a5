#pragma once

#include "features/windows/windows.h"
#include "session/registry.h"

namespace kq {

// Ends the program, but asks first if the user is on a server or has not saved something.
class Quit {
  public:
    explicit Quit(Windows& windows_) : windows(windows_), let_go(windows.runtime) {}

    // Call this when the user closes the main window or chooses "Quit". The main window's page asks the user
    // once, about everything that would be lost. If the page does not react, the desktop asks, but only about
    // unsaved data. With `for_update` the question says that an update wants the program to end.
    void request(bool for_update = false);
    std::function<bool()> close_microphone;  // see `mute_unasked`
    void answer(bool quit);
    // Call this when an update no longer needs the program to end. If the page asks "Quit?" only because of
    // the update, it closes this question.
    void drop_question_for_update();
    // Remembers whether the page in this window has unsaved data, which would be lost if the window closed
    // now.
    void set_unsaved(const std::string& window, bool on);
    bool has_unsaved() const { return !unsaved_windows.empty(); }
    void leave();  // ends the program without asking the user
    bool is_leaving() const { return leaving; }

    void follow_window_event(const WindowEvent& event);

  private:
    Task<> take_close_request();
    Task<> ask();
    // The titles of the windows with data that could not be saved.
    boost::asio::awaitable<std::vector<std::string>> find_unsaved();
    boost::asio::awaitable<std::vector<std::string>> unsaved_titles();

    Windows& windows;
    std::set<std::string> unsaved_windows;  // labels of the windows with unsaved data
    Signal let_go;
    bool has_muted = false;  // the end of the desktop's session has muted the user
    bool page_answers = false;
    bool asked = false;
    bool page_asks = false;
    bool leaving = false;
    // true if only an update has caused the question "Quit?", and the user has not chosen to quit
    bool is_for_update = false;
};

}  // namespace kq
