/*
 * Fetches pixels and the mouse pointer's picture from the X server over one xcb connection. `open`
 * hands out an object only after the needed extensions have answered. `read` leaves the last
 * picture behind `memory`, either in a segment shared with the server or inside the reply kept in
 * `sent`. `find_pointer` keeps the cursor's picture in `shape`, and `draw_pointer` blends it into
 * `memory`, so both must have succeeded for the same area before drawing.
 */
#include "platform/x11_pictures.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/randr.h>

#include <algorithm>

namespace kq {
namespace {

// xcb caches this data and keeps ownership of it, so it must not be wrapped in `owned`.
bool has(xcb_connection_t* connection, xcb_extension_t& extension) {
    auto data = xcb_get_extension_data(connection, &extension);
    return data && data->present;
}

}  // namespace

std::unique_ptr<X11Pictures> X11Pictures::open() {
    ScreenConnection connection(xcb_connect(nullptr, nullptr));
    auto* server = connection.get();
    if (xcb_connection_has_error(server)) return nullptr;
    if (!has(server, xcb_composite_id) || !has(server, xcb_damage_id) || !has(server, xcb_xfixes_id))
        return nullptr;
    // These extensions refuse all requests until the client has told them which version it uses.
    auto composite = xcb_composite_query_version(server, 0, 4);
    auto damage = xcb_damage_query_version(server, 1, 1);
    auto fixes = xcb_xfixes_query_version(server, 5, 0);
    // All three requests are sent before the first wait, so they share one round trip.
    auto answers = std::tuple(owned(xcb_composite_query_version_reply(server, composite, nullptr)),
                              owned(xcb_damage_query_version_reply(server, damage, nullptr)),
                              owned(xcb_xfixes_query_version_reply(server, fixes, nullptr)));
    if (!std::get<0>(answers) || !std::get<1>(answers) || !std::get<2>(answers)) return nullptr;
    return std::unique_ptr<X11Pictures>(new X11Pictures(std::move(connection)));
}

// The order of the members matters: `opened` must be initialised first, because the other two are
// obtained through it. `screen` points into data that belongs to the connection.
X11Pictures::X11Pictures(ScreenConnection connection)
    : opened(std::move(connection)),
      screen(xcb_setup_roots_iterator(xcb_get_setup(opened.get())).data),
      shares_memory(has(opened.get(), xcb_shm_id)) {}

Area X11Pictures::whole_screen() const {
    auto reply = owned(xcb_get_geometry_reply(connection(), xcb_get_geometry(connection(), root()), nullptr));
    return reply ? Area{0, 0, reply->width, reply->height} : Area{};
}

std::vector<X11Pictures::Monitor> X11Pictures::monitors() const {
    std::vector<Monitor> found;
    if (has(connection(), xcb_randr_id)) {
        auto version = xcb_randr_query_version(connection(), 1, 5);
        auto asked = xcb_randr_get_monitors(connection(), root(), true);
        // The version itself is not used, but fetching the reply takes it out of xcb's queue and
        // frees it.
        owned(xcb_randr_query_version_reply(connection(), version, nullptr));
        auto reply = owned(xcb_randr_get_monitors_reply(connection(), asked, nullptr));
        if (reply)
            for (auto each = xcb_randr_get_monitors_monitors_iterator(reply.get()); each.rem;
                 xcb_randr_monitor_info_next(&each)) {
                auto& info = *each.data;
                Area area{info.x, info.y, info.width, info.height};
                if (area.width <= 0 || area.height <= 0) continue;
                // A primary monitor goes to the front and the others keep their order: A, B
                // (primary), C becomes B, A, C.
                found.insert(info.primary ? found.begin() : found.end(), {info.name, area});
            }
    }
    // Without RandR or any usable monitor, the whole screen stands in, so callers always get at
    // least one entry.
    if (found.empty()) found.push_back({XCB_NONE, whole_screen()});
    return found;
}

void X11Pictures::free_memory() {
    // Without a segment, `memory` may point into `sent`, which must not be unmapped.
    if (segment) {
        xcb_shm_detach(connection(), segment);
        ::munmap(memory, size);
    }
    segment = XCB_NONE;
    memory = nullptr;
    size = 0;
}

bool X11Pictures::prepare_memory(std::size_t wanted) {
    if (!shares_memory || wanted <= size) return shares_memory;
    free_memory();
    // Stays false on each failure below, so later calls return at once and `read` uses plain
    // replies from then on.
    shares_memory = false;
    int file = ::memfd_create("kq-capture", MFD_CLOEXEC);
    if (file < 0) return false;
    void* mapped = ::ftruncate(file, off_t(wanted)) == 0
                       ? ::mmap(nullptr, wanted, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                       : MAP_FAILED;
    if (mapped == MAP_FAILED) {
        ::close(file);
        return false;
    }
    auto id = xcb_generate_id(connection());
    auto attached = xcb_shm_attach_fd_checked(connection(), id, file, false);  // this also closes the file
    if (owned(xcb_request_check(connection(), attached))) {
        ::munmap(mapped, wanted);
        return false;
    }
    segment = id;
    memory = static_cast<std::uint8_t*>(mapped);
    size = wanted;
    return shares_memory = true;
}

std::optional<Pixels> X11Pictures::read(xcb_drawable_t drawable, Area area) {
    if (area.width <= 0 || area.height <= 0) return {};
    constexpr std::uint32_t all_planes = ~0u;
    auto bytes = std::size_t(area.width) * std::size_t(area.height) * 4;
    auto x = std::int16_t(area.x), y = std::int16_t(area.y);
    auto wide = std::uint16_t(area.width), high = std::uint16_t(area.height);
    if (prepare_memory(bytes)) {
        auto asked = xcb_shm_get_image(connection(), drawable, x, y, wide, high, all_planes,
                                       XCB_IMAGE_FORMAT_Z_PIXMAP, segment, 0);
        auto reply = owned(xcb_shm_get_image_reply(connection(), asked, nullptr));
        // The size differs if the drawable does not use 4 bytes per pixel. For 1920 x 1080,
        // exactly 8,294,400 bytes are expected.
        if (!reply || reply->size != bytes) return {};
    } else {
        auto asked =
            xcb_get_image(connection(), XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, x, y, wide, high, all_planes);
        sent = owned(xcb_get_image_reply(connection(), asked, nullptr));
        if (!sent || std::size_t(xcb_get_image_data_length(sent.get())) != bytes) return {};
        memory = xcb_get_image_data(sent.get());
    }
    width = area.width;
    height = area.height;
    return Pixels{memory, 4 * width, width, height};
}

X11Pictures::Pointer X11Pictures::find_pointer(Area area, xcb_window_t window) {
    auto below = xcb_query_pointer(connection(), root());
    auto asked = xcb_xfixes_get_cursor_image(connection());
    auto position = owned(xcb_query_pointer_reply(connection(), below, nullptr));
    shape = owned(xcb_xfixes_get_cursor_image_reply(connection(), asked, nullptr));
    // `child` is the direct child of the root window under the pointer, so a window nested deeper
    // never matches.
    if (!position || !shape || (window && position->child != window)) return {};
    int x = shape->x - area.x, y = shape->y - area.y;
    if (x < 0 || y < 0 || x >= area.width || y >= area.height) return {};
    // The picture starts left of and above the hot spot, so the position can be negative: 3 pixels
    // into the area with `xhot` 5 gives -2.
    return {true, x - shape->xhot, y - shape->yhot, shape->cursor_serial};
}

void X11Pictures::draw_pointer(const Pointer& pointer) {
    if (!pointer.is_there) return;
    const std::uint32_t* points = xcb_xfixes_get_cursor_image_cursor_image(shape.get());
    for (int row = 0; row < shape->height; ++row)
        for (int column = 0; column < shape->width; ++column) {
            int x = pointer.x + column, y = pointer.y + row;
            // Clips the parts of the pointer that stick out over the picture's edges.
            if (x < 0 || y < 0 || x >= width || y >= height) continue;
            // The pointer's picture has premultiplied alpha: its colours are already multiplied by its
            // opacity.
            std::uint32_t point = points[row * shape->width + column];
            std::uint32_t shines_through = 255 - (point >> 24);
            std::uint8_t* below = memory + 4 * (std::size_t(y) * std::size_t(width) + std::size_t(x));
            // Blends the three colour bytes and leaves the fourth alone. With opacity 128,
            // `shines_through` is 127: a pointer value of 100 over 200 gives 100 + 200 * 127 / 255
            // = 199.
            for (int part = 0; part < 3; ++part)
                below[part] = std::uint8_t(
                    std::min(255u, (point >> (8 * part) & 255) + below[part] * shines_through / 255));
        }
}

}  // namespace kq
