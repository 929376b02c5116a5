#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/xinput.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <ranges>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "platform/capture.h"
#include "platform/x11_pictures.h"

namespace kq {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// The program reads at most this much of a window property, in units of 4 bytes. There is one limit for lists
// of windows, one for titles and one for icons.
constexpr std::uint32_t longest_list = 4096, longest_title = 1024, largest_icon = 1 << 20;
constexpr auto time_to_draw = 100ms;  // time for a program to draw the parts of its window that were covered
constexpr int wanted_icon = 32;

// Captures a single window with its frame.
// Without a compositor, the X server stores only the visible parts of a window. This class makes the server
// store the whole window. At first, the parts that were covered still show the windows in front of them,
// until the program has drawn these parts again.
class WindowPicture {
  public:
    WindowPicture(X11Pictures& pictures, xcb_window_t window)
        : screen(pictures), client(window), frame(window) {
        for (xcb_window_t parent = client; parent && parent != screen.root();) {
            frame = parent;
            auto tree = owned(xcb_query_tree_reply(connection, xcb_query_tree(connection, parent), nullptr));
            parent = tree ? tree->parent : XCB_NONE;
        }
        read_shadow();
        xcb_grab_server(connection);
        bool is_kept = name_pixmap();
        auto hidden = is_kept ? XCB_NONE : hidden_parts();
        xcb_composite_redirect_window(connection, frame, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        if (hidden) blacken(hidden);
        xcb_ungrab_server(connection);
        xcb_flush(connection);
        was_hidden = !is_kept;
    }
    ~WindowPicture() {
        if (pixmap) xcb_free_pixmap(connection, pixmap);
        xcb_composite_unredirect_window(connection, frame, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        xcb_flush(connection);
    }
    WindowPicture(const WindowPicture&) = delete;

    xcb_window_t top() const { return frame; }
    bool needs_time() const { return was_hidden; }

    // The window's position and size on the screen; empty = the window does not exist.
    Area area() const {
        auto size = owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, frame), nullptr));
        if (!size) return {};
        Area inner = without_shadow(*size);
        return {size->x + inner.x, size->y + inner.y, inner.width, inner.height};
    }

    // Whether the window is minimised. This is already true while its frame is still visible, because some
    // desktops first shrink it towards their panel.
    bool is_minimised() const {
        constexpr std::uint32_t iconic = 3;
        auto reply = ask_property(connection, client, atom_named(connection, "WM_STATE"), 1).answer();
        auto state = items<std::uint32_t>(reply.get());
        return is_hidden(frame) || (is_hidden(client) && !state.empty() && state[0] == iconic);
    }

    // Call this after the window was resized or shown again, because the X server then stores its picture in
    // a new pixmap.
    void renew() {
        read_shadow();
        is_current = false;
    }
    bool is_shadow(xcb_atom_t name) const { return name == frame_extents; }

    std::optional<Pixels> read() {
        if (!is_current && !name_pixmap()) return {};
        return screen.read(pixmap, shown);
    }

  private:
    // Reads how wide the window's shadow is on each side. Some programs draw a shadow around their content,
    // but inside their window. They do not draw it while they fill the screen.
    void read_shadow() {
        std::ranges::fill(shadow, 0u);
        auto reply = ask_property(connection, client, frame_extents, 4).answer();
        if (auto widths = items<std::uint32_t>(reply.get()); widths.size() == 4)
            std::ranges::copy(widths, shadow);
    }

    bool is_hidden(xcb_window_t window) const {
        auto asked = xcb_get_window_attributes(connection, window);
        auto state = owned(xcb_get_window_attributes_reply(connection, asked, nullptr));
        return state && state->map_state != XCB_MAP_STATE_VIEWABLE;
    }

    Area without_shadow(const xcb_get_geometry_reply_t& size) const {
        auto [left, right, top, bottom] = shadow;
        return {size.border_width + int(left), size.border_width + int(top),
                std::max(0, size.width - int(left + right)), std::max(0, size.height - int(top + bottom))};
    }

    bool name_pixmap() {
        auto size = xcb_get_geometry(connection, frame);
        auto id = xcb_generate_id(connection);
        auto named = xcb_composite_name_window_pixmap_checked(connection, frame, id);
        auto reply = owned(xcb_get_geometry_reply(connection, size, nullptr));
        if (owned(xcb_request_check(connection, named)) || !reply) return false;
        if (pixmap) xcb_free_pixmap(connection, pixmap);
        pixmap = id;
        shown = without_shadow(*reply);
        return is_current = true;
    }

    // Returns the parts of the window that are covered by other windows or outside the screen.
    xcb_xfixes_region_t hidden_parts() {
        auto place = owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, frame), nullptr));
        auto tree =
            owned(xcb_query_tree_reply(connection, xcb_query_tree(connection, screen.root()), nullptr));
        if (!place || !tree) return XCB_NONE;
        int x = place->x + place->border_width, y = place->y + place->border_width;
        Area whole = screen.whole_screen();
        auto region = [&](int left, int top, int wide, int high) {
            xcb_rectangle_t area{std::int16_t(left), std::int16_t(top), std::uint16_t(wide),
                                 std::uint16_t(high)};
            auto id = xcb_generate_id(connection);
            xcb_xfixes_create_region(connection, id, 1, &area);
            return id;
        };
        auto hidden = region(0, 0, place->width, place->height);
        auto part = region(-x, -y, whole.width, whole.height);
        xcb_xfixes_subtract_region(connection, hidden, part, hidden);
        xcb_xfixes_destroy_region(connection, part);

        std::span windows(xcb_query_tree_children(tree.get()),
                          std::size_t(xcb_query_tree_children_length(tree.get())));
        auto above = std::ranges::find(windows, frame);
        for (auto window : std::ranges::subrange(above, windows.end()) | std::views::drop(1)) {
            auto state = xcb_get_window_attributes(connection, window);
            auto size = xcb_get_geometry(connection, window);
            auto attributes = owned(xcb_get_window_attributes_reply(connection, state, nullptr));
            auto other = owned(xcb_get_geometry_reply(connection, size, nullptr));
            if (!attributes || !other || attributes->map_state != XCB_MAP_STATE_VIEWABLE ||
                attributes->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
                continue;
            part = xcb_generate_id(connection);
            xcb_xfixes_create_region_from_window(connection, part, window, XCB_SHAPE_SK_BOUNDING);
            xcb_xfixes_translate_region(connection, part, std::int16_t(other->x + other->border_width - x),
                                        std::int16_t(other->y + other->border_width - y));
            xcb_xfixes_union_region(connection, hidden, part, hidden);
            xcb_xfixes_destroy_region(connection, part);
        }
        return hidden;
    }

    // Makes the program draw these parts of its window again: covers them with a black window, and removes
    // that window at once.
    void blacken(xcb_xfixes_region_t parts) {
        auto size = owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, frame), nullptr));
        if (size) {
            auto cover = xcb_generate_id(connection);
            std::uint32_t values[] = {0, true};
            xcb_create_window(connection, XCB_COPY_FROM_PARENT, cover, frame, 0, 0, size->width, size->height,
                              0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                              XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
            xcb_xfixes_set_window_shape_region(connection, cover, XCB_SHAPE_SK_BOUNDING, 0, 0, parts);
            xcb_map_window(connection, cover);
            xcb_destroy_window(connection, cover);
        }
        xcb_xfixes_destroy_region(connection, parts);
    }

    X11Pictures& screen;
    xcb_connection_t* const connection = screen.connection();
    const xcb_atom_t frame_extents = atom_named(connection, "_GTK_FRAME_EXTENTS");
    const xcb_window_t client;
    xcb_window_t frame;
    std::uint32_t shadow[4] = {};  // left, right, top, bottom
    xcb_pixmap_t pixmap = XCB_NONE;
    Area shown;  // the part of the pixmap without the window's shadow
    bool is_current = false;
    bool was_hidden = false;
};

class X11Capture : public Capture {
  public:
    static Result<std::unique_ptr<Capture>> open(CaptureTarget target) {
        auto screen = X11Pictures::open();
        if (!screen) return fail("failure.captureUnsupported");
        auto capture = std::unique_ptr<X11Capture>(new X11Capture(std::move(screen)));
        if (target.kind == CaptureTarget::screen) {
            auto monitors = capture->screen->monitors();
            if (target.number < 0 || target.number >= std::int64_t(monitors.size()))
                return fail("failure.screenMissing");
            capture->monitor = monitors[std::size_t(target.number)];
        } else {
            if (target.number != xcb_window_t(target.number))
                return fail("failure.captureGone", failure::capture_source_gone);
            capture->client = xcb_window_t(target.number);
            capture->window.emplace(*capture->screen, capture->client);
        }
        capture->first = capture->area();
        if (capture->first.width <= 0 || capture->first.height <= 0)
            return fail("failure.captureGone", failure::capture_source_gone);
        return capture;
    }
    ~X11Capture() override {
        stopping = true;
        ::eventfd_write(wake_up, 1);
        if (thread.joinable()) thread.join();
        ::close(wake_up);
    }

    int width() const override { return first.width; }
    int height() const override { return first.height; }

    void start(unsigned pictures_per_second, CaptureEvents to_tell) override {
        interval = std::chrono::duration_cast<Clock::duration>(1s) / std::max(pictures_per_second, 1u);
        events = std::move(to_tell);
        thread = std::thread([this] { run(); });
    }

  private:
    explicit X11Capture(std::unique_ptr<X11Pictures> pictures) : screen(std::move(pictures)) {}

    Area area() const { return window ? window->area() : monitor.area; }

    void select_source_events() {
        std::uint32_t structure = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        if (window) structure |= XCB_EVENT_MASK_PROPERTY_CHANGE;
        for (auto each : window ? std::vector{window->top(), client} : std::vector{screen->root()})
            xcb_change_window_attributes(connection, each, XCB_CW_EVENT_MASK, &structure);
        damage = xcb_generate_id(connection);
        xcb_damage_create(connection, damage, window ? window->top() : screen->root(),
                          XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    }

    void select_events() {
        select_source_events();
        if (monitor.name)
            xcb_randr_select_input(connection, screen->root(), XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE);
        xcb_xfixes_select_cursor_input(connection, screen->root(),
                                       XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
        auto input = xcb_get_extension_data(connection, &xcb_input_id);
        // without XInput, a moving pointer alone does not cause a new picture
        if (!input || !input->present) return;
        auto asked = xcb_input_xi_query_version(connection, 2, 2);
        owned(xcb_input_xi_query_version_reply(connection, asked, nullptr));
        struct {
            xcb_input_event_mask_t header{XCB_INPUT_DEVICE_ALL_MASTER, 1};
            std::uint32_t mask = XCB_INPUT_XI_EVENT_MASK_RAW_MOTION;
        } moves;
        xcb_input_xi_select_events(connection, screen->root(), 1, &moves.header);
    }

    void run() {
        pthread_setname_np(pthread_self(), "kq-capture");
        select_events();
        if (window) look_at_window();  // the window may already be minimised
        bool has_changed = true, was_hidden = false;
        int failures = 0;
        constexpr int too_many = 100;
        for (auto due = Clock::now(); !stopping;) {
            take_events(has_changed);
            if (is_closed || xcb_connection_has_error(connection) || failures > too_many) {
                log_info(is_closed ? "[capture] source closed"
                                   : "[capture] the source can no longer be read");
                return events.closed(is_closed ? CaptureEnd::source_closed : CaptureEnd::failed);
            }
            if (std::exchange(was_hidden, is_hidden) != is_hidden && events.hidden) events.hidden(is_hidden);
            if (!has_changed || is_hidden) {
                wait({});
                continue;
            }
            auto now = Clock::now();
            if (now < due) {
                wait(due - now);
                continue;
            }
            due = now < due + interval ? due + interval : now + interval;
            Area shown = area();
            auto picture = window ? window->read() : screen->read(screen->root(), shown);
            failures = picture ? 0 : failures + 1;
            if (!picture) continue;
            has_changed = false;
            pointer = screen->find_pointer(shown, window ? window->top() : XCB_NONE);
            screen->draw_pointer(pointer);
            events.frame(*picture, now);
        }
    }

    // Without `time`, waits for the next event. With `time`, waits for exactly that long, whatever events
    // arrive. If the capture is stopped, the wait ends early.
    void wait(std::optional<Clock::duration> time) {
        pollfd ready[] = {{wake_up, POLLIN, 0}, {xcb_get_file_descriptor(connection), POLLIN, 0}};
        xcb_flush(connection);
        if (!time) {
            ::poll(ready, 2, -1);
            return;
        }
        timespec exact{0, std::chrono::nanoseconds(*time).count()};
        exact.tv_sec = exact.tv_nsec / 1'000'000'000;
        exact.tv_nsec %= 1'000'000'000;
        ::ppoll(ready, 1, &exact, nullptr);
    }

    auto next_event() const { return owned(xcb_poll_for_event(connection)); }

    void take_events(bool& has_changed) {
        // Handles all events in xcb's queue. When xcb reads a reply, it also reads the events that have
        // arrived before the reply, and puts them into this queue. `poll` does not report these events, so
        // the queue must be empty before the next `poll`.
        for (auto event = next_event(); event; event = next_event()) {
            bool may_have_moved = false;
            for (; event; event = next_event()) follow(*event, has_changed, may_have_moved);
            if (may_have_moved && !has_changed)
                has_changed = screen->find_pointer(area(), window ? window->top() : XCB_NONE) != pointer;
        }
    }

    void follow(xcb_generic_event_t& event, bool& has_changed, bool& may_have_moved) {
        int kind = event.response_type & 0x7f;
        if (kind == damages + XCB_DAMAGE_NOTIFY)
            has_changed |= take_damage();
        else if (kind == cursors + XCB_XFIXES_CURSOR_NOTIFY || kind == XCB_GE_GENERIC)
            may_have_moved = true;
        else if (!window &&
                 (kind == screens + XCB_RANDR_SCREEN_CHANGE_NOTIFY || kind == XCB_CONFIGURE_NOTIFY))
            has_changed |= find_monitor();
        else if (!window)
            return;
        else if (kind == XCB_DESTROY_NOTIFY)
            is_closed |= reinterpret_cast<xcb_destroy_notify_event_t&>(event).window == client;
        else if (kind == XCB_PROPERTY_NOTIFY)
            has_changed |= window->is_shadow(reinterpret_cast<xcb_property_notify_event_t&>(event).atom) &&
                           look_at_window();
        else if (kind == XCB_REPARENT_NOTIFY)
            has_changed |= take_new_frame();
        else if (kind == XCB_UNMAP_NOTIFY || kind == XCB_MAP_NOTIFY || kind == XCB_CONFIGURE_NOTIFY)
            has_changed |= look_at_window();
    }

    // Returns whether the picture of the captured screen or window has changed. The server reports changes of
    // all screens together, so this compares the changed area with the captured screen.
    bool take_damage() {
        auto parts = window ? xcb_xfixes_region_t(XCB_NONE) : xcb_generate_id(connection);
        if (parts) xcb_xfixes_create_region(connection, parts, 0, nullptr);
        xcb_damage_subtract(connection, damage, XCB_NONE, parts);
        if (!parts) return true;
        auto asked = xcb_xfixes_fetch_region(connection, parts);
        xcb_xfixes_destroy_region(connection, parts);
        auto reply = owned(xcb_xfixes_fetch_region_reply(connection, asked, nullptr));
        if (!reply) return true;
        auto& changed = reply->extents;
        const Area& ours = monitor.area;
        return changed.x < ours.x + ours.width && ours.x < changed.x + changed.width &&
               changed.y < ours.y + ours.height && ours.y < changed.y + changed.height;
    }

    bool find_monitor() {
        auto monitors = screen->monitors();
        auto found = std::ranges::find(monitors, monitor.name, &X11Pictures::Monitor::name);
        if (found == monitors.end())
            is_closed = true;
        else
            monitor = *found;
        return true;
    }

    // The window manager draws a frame around each window. Call this when the captured window has got a new
    // frame, or has lost its frame, because the window manager was replaced or has ended. Captures the window
    // again, with its present frame.
    bool take_new_frame() {
        xcb_damage_destroy(connection, damage);
        window.emplace(*screen, client);
        select_source_events();
        return look_at_window();
    }

    bool look_at_window() {
        is_hidden = window->is_minimised();
        window->renew();
        return true;
    }

    int first_event(xcb_extension_t& extension) const {
        constexpr int never = 0x100;
        auto data = xcb_get_extension_data(connection, &extension);
        return data && data->present ? data->first_event : never;
    }

    std::unique_ptr<X11Pictures> screen;
    xcb_connection_t* const connection = screen->connection();
    const int damages = first_event(xcb_damage_id), cursors = first_event(xcb_xfixes_id),
              screens = first_event(xcb_randr_id);
    X11Pictures::Monitor monitor;
    xcb_window_t client = XCB_NONE;
    std::optional<WindowPicture> window;
    Area first;

    Clock::duration interval{};
    CaptureEvents events;

    // Only the capture's thread uses the following members.
    xcb_damage_damage_t damage = XCB_NONE;
    X11Pictures::Pointer pointer;
    bool is_closed = false, is_hidden = false;

    const int wake_up = ::eventfd(0, EFD_CLOEXEC);
    std::atomic<bool> stopping = false;
    std::thread thread;
};

// Lists the windows of other programs, the topmost first. Panels, menus and other things that users would not
// call a window are left out.
class WindowList {
  public:
    explicit WindowList(X11Pictures& pictures) : screen(pictures) {}

    std::vector<CaptureSource> read() {
        std::vector<CaptureSource> found;
        for (auto window : all())
            if (auto title = title_of(window); !trim(title).empty() && is_for_people(window))
                found.push_back({{CaptureTarget::window, window}, title, {}, icon_of(window)});
        return found;
    }

  private:
    auto property(xcb_window_t window, const char* name, std::uint32_t longest) {
        return ask_property(connection, window, atom(name), longest).answer();
    }
    xcb_atom_t atom(const char* name) {
        auto [known, is_new] = atoms.try_emplace(name);
        if (is_new) known->second = atom_named(connection, name);
        return known->second;
    }

    std::vector<xcb_window_t> all() {
        auto managed = property(screen.root(), "_NET_CLIENT_LIST_STACKING", longest_list);
        auto list = items<xcb_window_t>(managed.get());
        std::vector<xcb_window_t> windows(list.begin(), list.end());
        // without a window manager the list is empty, so ask the X server for all windows
        if (windows.empty()) {
            auto tree =
                owned(xcb_query_tree_reply(connection, xcb_query_tree(connection, screen.root()), nullptr));
            if (tree)
                windows.assign(
                    xcb_query_tree_children(tree.get()),
                    xcb_query_tree_children(tree.get()) + xcb_query_tree_children_length(tree.get()));
        }
        std::ranges::reverse(windows);
        return windows;
    }

    std::string title_of(xcb_window_t window) {
        auto title = text_of(property(window, "_NET_WM_NAME", longest_title).get());
        return title.empty() ? text_of(property(window, "WM_NAME", longest_title).get()) : title;
    }

    bool is_for_people(xcb_window_t window) {
        auto process = property(window, "_NET_WM_PID", 1);
        if (auto id = items<std::uint32_t>(process.get()); !id.empty() && id[0] == std::uint32_t(::getpid()))
            return false;
        auto any_of = [&](const char* name, auto... values) {
            auto reply = property(window, name, 64);
            for (auto value : items<xcb_atom_t>(reply.get()))
                if (((value == atom(values)) || ...)) return true;
            return false;
        };
        if (any_of("_NET_WM_STATE", "_NET_WM_STATE_HIDDEN", "_NET_WM_STATE_SKIP_TASKBAR")) return false;
        if (any_of("_NET_WM_WINDOW_TYPE", "_NET_WM_WINDOW_TYPE_DESKTOP", "_NET_WM_WINDOW_TYPE_DOCK",
                   "_NET_WM_WINDOW_TYPE_TOOLBAR", "_NET_WM_WINDOW_TYPE_MENU", "_NET_WM_WINDOW_TYPE_UTILITY",
                   "_NET_WM_WINDOW_TYPE_SPLASH", "_NET_WM_WINDOW_TYPE_DROPDOWN_MENU",
                   "_NET_WM_WINDOW_TYPE_POPUP_MENU", "_NET_WM_WINDOW_TYPE_TOOLTIP",
                   "_NET_WM_WINDOW_TYPE_NOTIFICATION", "_NET_WM_WINDOW_TYPE_COMBO",
                   "_NET_WM_WINDOW_TYPE_DND"))
            return false;
        auto state = xcb_get_window_attributes(connection, window);
        auto size = xcb_get_geometry(connection, window);
        auto attributes = owned(xcb_get_window_attributes_reply(connection, state, nullptr));
        auto geometry = owned(xcb_get_geometry_reply(connection, size, nullptr));
        return attributes && geometry && attributes->map_state == XCB_MAP_STATE_VIEWABLE &&
               geometry->width > 1 && geometry->height > 1;
    }

    Image icon_of(xcb_window_t window) {
        auto icon = coloured_icon(window);
        return icon.width > 0 ? icon : plain_icon(window);
    }

    // Returns the smallest icon that is large enough. If there is none, returns the largest.
    Image coloured_icon(xcb_window_t window) {
        auto reply = property(window, "_NET_WM_ICON", largest_icon);
        auto rest = items<std::uint32_t>(reply.get());
        Image best;
        while (rest.size() > 2) {
            std::size_t width = rest[0], height = rest[1];
            rest = rest.subspan(2);
            if (width == 0 || height == 0 || width > 4096 || height > 4096 || width * height > rest.size())
                break;
            auto small = std::min(int(width), int(height)), best_small = std::min(best.width, best.height);
            if (best_small < wanted_icon ? small > best_small : small >= wanted_icon && small < best_small) {
                auto points = std::as_bytes(rest.first(width * height));
                auto first = reinterpret_cast<const std::uint8_t*>(points.data());
                best = {int(width), int(height), {first, first + points.size()}};
            }
            rest = rest.subspan(width * height);
        }
        return best;
    }

    // Some programs, like terminals, have only the older kind of icon: a picture, and a mask that says which
    // of its pixels are visible.
    Image plain_icon(xcb_window_t window) {
        constexpr std::uint32_t has_picture = 1 << 2, has_mask = 1 << 5, white = 0xffffff, black = 0;
        auto reply = property(window, "WM_HINTS", 9);
        auto hints = items<std::uint32_t>(reply.get());
        if (hints.size() < 8 || !(hints[0] & has_picture)) return {};
        Image icon = drawn(hints[3], black, white);
        Image mask = hints[0] & has_mask ? drawn(hints[7], white, black) : Image();
        bool is_masked = mask.bytes.size() == icon.bytes.size();
        for (std::size_t i = 0; i < icon.bytes.size(); i += 4)
            icon.bytes[i + 3] = is_masked ? mask.bytes[i] : 255;
        return icon;
    }

    // Reads a pixmap's picture. If the pixmap has only one bit per pixel, `set` is the colour for 1 and
    // `unset` is the colour for 0.
    Image drawn(xcb_pixmap_t pixmap, std::uint32_t set, std::uint32_t unset) {
        constexpr int longest_side = 1024;
        auto size = owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, pixmap), nullptr));
        auto all =
            owned(xcb_get_geometry_reply(connection, xcb_get_geometry(connection, screen.root()), nullptr));
        if (!size || !all || size->width > longest_side || size->height > longest_side) return {};
        if (size->depth != 1 && size->depth != all->depth) return {};
        auto copy = xcb_generate_id(connection), pen = xcb_generate_id(connection);
        xcb_create_pixmap(connection, all->depth, copy, screen.root(), size->width, size->height);
        std::uint32_t colours[] = {set, unset};
        xcb_create_gc(connection, pen, copy, XCB_GC_FOREGROUND | XCB_GC_BACKGROUND, colours);
        if (size->depth == 1)
            xcb_copy_plane(connection, pixmap, copy, pen, 0, 0, 0, 0, size->width, size->height, 1);
        else
            xcb_copy_area(connection, pixmap, copy, pen, 0, 0, 0, 0, size->width, size->height);
        auto picture = screen.read(copy, {0, 0, size->width, size->height});
        xcb_free_gc(connection, pen);
        xcb_free_pixmap(connection, copy);
        if (!picture) return {};
        auto bytes = std::size_t(picture->stride) * std::size_t(picture->height);
        return {picture->width, picture->height, {picture->first, picture->first + bytes}};
    }

    X11Pictures& screen;
    xcb_connection_t* const connection = screen.connection();
    std::map<std::string, xcb_atom_t> atoms;
};

class X11CaptureSystem : public CaptureSystem {
    std::vector<CaptureSource> sources(const Shrink& shrink) override {
        auto screen = X11Pictures::open();
        if (!screen) return {};
        std::vector<CaptureSource> found;
        for (auto& monitor : screen->monitors()) {
            CaptureSource source{{CaptureTarget::screen, std::int64_t(found.size())}, "", {}, {}};
            if (shrink)
                if (auto picture = screen->read(screen->root(), monitor.area))
                    source.picture = shrink(*picture);
            found.push_back(std::move(source));
        }
        auto windows = WindowList(*screen).read();
        if (shrink) take_pictures(*screen, windows, shrink);
        std::ranges::move(windows, std::back_inserter(found));
        return found;
    }

    static void take_pictures(X11Pictures& screen, std::vector<CaptureSource>& windows,
                              const Shrink& shrink) {
        std::vector<std::unique_ptr<WindowPicture>> pictures;
        for (auto& window : windows)
            pictures.push_back(std::make_unique<WindowPicture>(screen, xcb_window_t(window.target.number)));
        if (std::ranges::any_of(pictures, &WindowPicture::needs_time))
            std::this_thread::sleep_for(time_to_draw);
        for (std::size_t i = 0; i < windows.size(); ++i)
            if (auto picture = pictures[i]->read()) windows[i].picture = shrink(*picture);
    }

    Result<std::unique_ptr<Capture>> open(CaptureTarget target, std::stop_token) override {
        return X11Capture::open(target);
    }
};

}  // namespace

std::unique_ptr<CaptureSystem> make_capture_system() {
    // On Wayland there may be an X server for older programs. But it does not contain the screen's picture.
    if (const char* wayland = std::getenv("WAYLAND_DISPLAY"); wayland && *wayland)
        return make_desktop_capture_system();
    return std::make_unique<X11CaptureSystem>();
}

}  // namespace kq
