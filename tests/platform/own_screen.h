/*
 * Starts Xvfb as a child process and offers a client that acts as another program on it. OwnScreen
 * sets DISPLAY after the server has reported its number, and ScreenClient connects through
 * DISPLAY, so the screen must be constructed first. set returns after the server has handled the
 * change, while open_window only queues its request until a later call sends it.
 */
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <cstdlib>
#include <string>

namespace kq {

// An X server for one test, without a window manager.
class OwnScreen {
  public:
    OwnScreen() {
        int ends[2];
        if (::pipe(ends) != 0) return;
        server = ::fork();
        if (server == 0) {
            auto write_end = std::to_string(ends[1]);
            ::execlp("Xvfb", "Xvfb", "-displayfd", write_end.c_str(), "-nolisten", "tcp", nullptr);
            ::_exit(127);
        }
        ::close(ends[1]);
        std::string display;
        // The server chooses a free display and writes its number and a line end, so "5" becomes
        // ":5". If it cannot run, the pipe closes and display stays empty.
        for (char c; ::read(ends[0], &c, 1) == 1 && c != '\n';) display += c;
        ::close(ends[0]);
        EXPECT_NE(display, "") << "Xvfb does not start";
        ::setenv("DISPLAY", (":" + display).c_str(), 1);
    }
    ~OwnScreen() {
        // After a failed pipe or fork, server is 0 or -1. kill would then signal the whole process
        // group, or every process it may reach.
        if (server > 0) ::kill(server, SIGTERM);
        if (server > 0) ::waitpid(server, nullptr, 0);
        ::unsetenv("DISPLAY");
    }
    OwnScreen(const OwnScreen&) = delete;
    // A stopped server keeps its connections open, so clients wait instead of seeing an error.
    // Call hang(false) before the destructor, because a stopped process does not act on SIGTERM
    // and waitpid would wait for it.
    void hang(bool hangs) { ::kill(server, hangs ? SIGSTOP : SIGCONT); }

  private:
    pid_t server = 0;
};

// Opens and changes windows on the test's X server, as another program would.
class ScreenClient {
  public:
    ~ScreenClient() { xcb_disconnect(connection); }

    xcb_window_t open_window() {
        auto window = xcb_generate_id(connection);
        xcb_create_window(connection, XCB_COPY_FROM_PARENT, window, root, 0, 0, 9, 9, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, 0, nullptr);
        return window;
    }
    void set(xcb_window_t window, const std::string& name, xcb_atom_t type,
             const std::vector<std::uint32_t>& values) {
        // With format 32 the count is in 32-bit values, not bytes.
        change(window, name, type, 32, values.size(), values.data());
    }
    void set(xcb_window_t window, const std::string& name, xcb_atom_t type, std::string_view text) {
        change(window, name, type, 8, text.size(), text.data());
    }

    xcb_connection_t* const connection = xcb_connect(nullptr, nullptr);
    // Must stay below connection: members are initialized in the order of their declaration.
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;

  private:
    void change(xcb_window_t window, const std::string& name, xcb_atom_t type, int format, std::size_t count,
                const void* data) {
        // false makes the server create the atom if nobody has used this name yet.
        auto asked = xcb_intern_atom(connection, false, std::uint16_t(name.size()), name.data());
        auto atom = xcb_intern_atom_reply(connection, asked, nullptr);
        xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, atom->atom, type, std::uint8_t(format),
                            std::uint32_t(count), data);
        std::free(atom);
        // Waits until the X server has made the change. It handles requests in their order, so this sends
        // another request and waits for the answer.
        std::free(xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr));
    }
};

}  // namespace kq
