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

// A connection to the X server that reads what it shows. One thread at a time.
class X11Pictures {
  public:
    // Returns nothing if there is no X server, or if it does not let programs see each window by itself.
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
    std::vector<Monitor> monitors() const;  // the main one first

    // Reads what is drawn in the area; valid until the next call. Returns nothing if that cannot be seen: a
    // window has just gone, or has another size now.
    std::optional<Pixels> read(xcb_drawable_t drawable, Area area);

    // The mouse pointer as it lies over an area of the screen.
    struct Pointer {
        bool is_there = false;
        int x = 0, y = 0;  // measured from the corner of the area
        std::uint32_t shape = 0;
        bool operator==(const Pointer&) const = default;
    };
    // With a window, finds the pointer only while it is over that window.
    Pointer find_pointer(Area area, xcb_window_t window = XCB_NONE);
    // Draws the pointer that was just found into the picture that was just read.
    void draw_pointer(const Pointer& pointer);

  private:
    explicit X11Pictures(ScreenConnection connection);
    bool prepare_memory(std::size_t size);
    void free_memory();

    ScreenConnection opened;
    const xcb_screen_t* screen;
    std::unique_ptr<xcb_xfixes_get_cursor_image_reply_t, XcbFreed> shape;

    bool shares_memory;  // with the server; a server on another computer sends the picture instead
    xcb_shm_seg_t segment = XCB_NONE;
    std::size_t size = 0;
    std::unique_ptr<xcb_get_image_reply_t, XcbFreed> sent;
    std::uint8_t* memory = nullptr;
    int width = 0, height = 0;  // of the picture that was read last
};

}  // namespace kq
