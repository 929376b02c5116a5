#pragma once

#include <xcb/shm.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>

#include <optional>

#include "platform/capture.h"
#include "platform/xcb_reply.h"

namespace kq {

struct Area {
    int x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Area&) const = default;
};

// Reads pictures of the screen and its windows from the X server. Only one thread at a time may use it.
class X11Pictures {
  public:
    // Returns null if there is no X server, or if it does not provide separate pictures of windows.
    static std::unique_ptr<X11Pictures> open();
    ~X11Pictures() { free_memory(); }
    X11Pictures(const X11Pictures&) = delete;

    xcb_connection_t* connection() const { return opened.get(); }
    xcb_window_t root() const { return screen->root; }
    Area whole_screen() const;

    struct Monitor {
        xcb_atom_t name = XCB_NONE;
        Area area;
    };
    std::vector<Monitor> monitors() const;  // the main screen first

    // Reads the pixels in this area, which are valid until the next call. Returns nullopt if they cannot be
    // read, for example because the window has just closed or changed its size.
    std::optional<Pixels> read(xcb_drawable_t drawable, Area area);

    // The mouse pointer above an area of the screen.
    struct Pointer {
        bool is_there = false;
        int x = 0, y = 0;  // position of the pointer's picture, from the area's upper left corner
        std::uint32_t shape = 0;
        bool operator==(const Pointer&) const = default;
    };
    // If `window` is given, finds the pointer only while it is above that window.
    Pointer find_pointer(Area area, xcb_window_t window = XCB_NONE);
    // Draws the pointer from the last `find_pointer` into the picture from the last `read`.
    void draw_pointer(const Pointer& pointer);

  private:
    explicit X11Pictures(ScreenConnection connection);
    bool prepare_memory(std::size_t size);
    void free_memory();

    ScreenConnection opened;
    const xcb_screen_t* screen;
    std::unique_ptr<xcb_xfixes_get_cursor_image_reply_t, XcbFreed> shape;

    bool shares_memory;  // true = the server writes pictures into shared memory; false = it sends them
    xcb_shm_seg_t segment = XCB_NONE;
    std::size_t size = 0;
    std::unique_ptr<xcb_get_image_reply_t, XcbFreed> sent;
    std::uint8_t* memory = nullptr;
    int width = 0, height = 0;  // size of the last picture
};

}  // namespace kq
