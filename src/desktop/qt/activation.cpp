#include "desktop/qt/activation.h"

#include <QGuiApplication>
#include <chrono>
#include <cstring>
#include <optional>

#include "platform/xcb_reply.h"

namespace kq {
namespace {

using Clock = std::chrono::steady_clock;
std::optional<Clock::time_point> last_click;
// After a click on a notification, for example, a page has this time to open a window. If it takes longer,
// the window may not come to the front.
constexpr std::chrono::seconds patience_with_page{3};

// Sends a message about the start of a program to all panels of the desktop. The protocol requires pieces of
// 20 bytes.
void broadcast(xcb_connection_t* screen, const std::string& text) {
    auto root = xcb_setup_roots_iterator(xcb_get_setup(screen)).data->root;
    auto sender = xcb_generate_id(screen);
    xcb_create_window(screen, XCB_COPY_FROM_PARENT, sender, root, -1, -1, 1, 1, 0,
                      XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
    auto kind = atom_named(screen, "_NET_STARTUP_INFO_BEGIN"), next = atom_named(screen, "_NET_STARTUP_INFO");
    for (std::size_t at = 0; at <= text.size(); at += 20) {  // includes the zero byte at the end of the text
        xcb_client_message_event_t piece{};
        piece.response_type = XCB_CLIENT_MESSAGE;
        piece.format = 8;
        piece.window = sender;
        piece.type = std::exchange(kind, next);
        std::memcpy(piece.data.data8, text.c_str() + at, std::min<std::size_t>(20, text.size() + 1 - at));
        xcb_send_event(screen, false, root, XCB_EVENT_MASK_PROPERTY_CHANGE,
                       reinterpret_cast<const char*>(&piece));
    }
    xcb_destroy_window(screen, sender);
    xcb_flush(screen);
}

}  // namespace

bool is_on_wayland() {
    return QGuiApplication::platformName().startsWith("wayland");
}

bool has_panel_in_sight() {
    auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11) return false;
    auto* screen = x11->connection();
    auto property = [&](xcb_window_t window, const char* name) {
        return ask_property(screen, window, atom_named(screen, name), 64).answer();
    };
    auto active = property(xcb_setup_roots_iterator(xcb_get_setup(screen)).data->root, "_NET_ACTIVE_WINDOW");
    auto window = items<xcb_window_t>(active.get());
    if (window.empty() || window[0] == XCB_NONE) return true;
    auto states = property(window[0], "_NET_WM_STATE");
    auto all = items<xcb_atom_t>(states.get());
    return std::ranges::find(all, atom_named(screen, "_NET_WM_STATE_FULLSCREEN")) == all.end();
}

void expect_window() {
    last_click = Clock::now();
}

bool take_expected_window() {
    auto click = std::exchange(last_click, {});
    return click && Clock::now() - *click < patience_with_page;
}

void use_activation(const std::string& token) {
    if (auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>()) {
        std::string quoted;
        for (char letter : token) quoted += std::string(strchr(" \"\\", letter) ? "\\" : "") + letter;
        broadcast(x11->connection(), "remove: ID=" + quoted);
    } else {
        // Qt reads the activation token from this environment variable
        qputenv("XDG_ACTIVATION_TOKEN", QByteArray::fromStdString(token));
    }
}

}  // namespace kq
