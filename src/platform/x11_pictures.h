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
    // None without a server that lets programs see each window by itself.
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

    // What is drawn there; valid until the next call. None when that cannot be seen: a window has just gone,
    // or has another size now.
    std::optional<Pixels> read(xcb_drawable_t drawable, Area area);

    // The mouse pointer as it lies over an area of the screen.
    struct Pointer {
        bool is_there = false;
        int x = 0, y = 0;  // from the corner of the area
        std::uint32_t shape = 0;
        bool operator==(const Pointer&) const = default;
    };
    // With a window: only while the pointer is over that one.
    Pointer find_pointer(Area area, xcb_window_t window = XCB_NONE);
    void draw_pointer(const Pointer& pointer);  // the one just found, into what was just read

  private:
    explicit X11Pictures(ScreenConnection connection);
    bool prepare_memory(std::size_t size);
    void free_memory();

    ScreenConnection opened;
    const xcb_screen_t* screen;
    std::unique_ptr<xcb_xfixes_get_cursor_image_reply_t, XcbFreed> shape;

    bool shares_memory;  // with the server; one on another computer sends the picture
    xcb_shm_seg_t segment = XCB_NONE;
    std::size_t size = 0;
    std::unique_ptr<xcb_get_image_reply_t, XcbFreed> sent;
    std::uint8_t* memory = nullptr;
    int width = 0, height = 0;  // of what was read last
};

}  // namespace kq
