#include "platform/x11_keyboard.h"

#include <X11/keysym.h>
#include <poll.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <unistd.h>
#include <xcb/xcbext.h>
#include <xcb/xinput.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "base/log.h"
#include "platform/xcb_reply.h"

namespace kq {
namespace {

// Identifies a key or a mouse button: a key by its X key code, which is at least 8, and a mouse button by a
// number from `first_mouse_button` on.
using Button = std::uint32_t;
constexpr Button first_mouse_button = 0x100;

std::optional<Button> mouse_button(KeyCode code) {
    static const std::map<KeyCode, Button> buttons{{0x01, 1}, {0x02, 3}, {0x04, 2}, {0x05, 8}, {0x06, 9}};
    auto found = buttons.find(code);
    return found == buttons.end() ? std::nullopt : std::optional(first_mouse_button + found->second);
}

// Returns the symbols of the key with this virtual-key code.
std::vector<xkb_keysym_t> symbols_of(KeyCode code) {
    if (code >= character_key) {
        auto symbol = xkb_utf32_to_keysym(code -= character_key);
        auto accent = accents.find(char32_t(code));
        return accent == accents.npos ? std::vector{symbol}
                                      : std::vector{xkb_keysym_t(XK_dead_grave + accent), symbol};
    }
    if (code >= '0' && code <= '9') return {code};
    if (code >= 'A' && code <= 'Z') return {code - 'A' + XK_a};
    if (code >= 0x60 && code <= 0x69) return {code - 0x60 + XK_KP_0};
    if (code >= 0x70 && code <= 0x87) return {code - 0x70 + XK_F1};
    static const std::map<KeyCode, std::vector<xkb_keysym_t>> others{
        {0x08, {XK_BackSpace}},    {0x09, {XK_Tab}},         {0x0c, {XK_Clear}},
        {0x0d, {XK_Return}},       {0x13, {XK_Pause}},       {0x14, {XK_Caps_Lock}},
        {0x1b, {XK_Escape}},       {0x20, {XK_space}},       {0x21, {XK_Page_Up}},
        {0x22, {XK_Page_Down}},    {0x23, {XK_End}},         {0x24, {XK_Home}},
        {0x25, {XK_Left}},         {0x26, {XK_Up}},          {0x27, {XK_Right}},
        {0x28, {XK_Down}},         {0x2c, {XK_Print}},       {0x2d, {XK_Insert}},
        {0x2e, {XK_Delete}},       {0x5b, {XK_Super_L}},     {0x5c, {XK_Super_R}},
        {0x5d, {XK_Menu}},         {0x6a, {XK_KP_Multiply}}, {0x6b, {XK_KP_Add}},
        {0x6c, {XK_KP_Separator}}, {0x6d, {XK_KP_Subtract}}, {0x6e, {XK_KP_Decimal, XK_KP_Separator}},
        {0x6f, {XK_KP_Divide}},    {0x90, {XK_Num_Lock}},    {0x91, {XK_Scroll_Lock}},
        {0xa0, {XK_Shift_L}},      {0xa1, {XK_Shift_R}},     {0xa2, {XK_Control_L}},
        {0xa3, {XK_Control_R}},    {0xa4, {XK_Alt_L}},       {0xa5, {XK_ISO_Level3_Shift, XK_Alt_R}},
        {0xba, {XK_semicolon}},    {0xbb, {XK_plus}},        {0xbc, {XK_comma}},
        {0xbd, {XK_minus}},        {0xbe, {XK_period}},      {0xbf, {XK_slash}},
        {0xc0, {XK_grave}},        {0xdb, {XK_bracketleft}}, {0xdc, {XK_backslash}},
        {0xdd, {XK_bracketright}}, {0xde, {XK_apostrophe}},  {0xe2, {XK_less}},
        {269, {XK_KP_Enter}},      {0x12, {XK_Alt_R}},
    };
    auto found = others.find(code);
    return found == others.end() ? std::vector<xkb_keysym_t>() : found->second;
}

}  // namespace

std::vector<std::uint32_t> keys_for(KeyCode code, const KeyTable& table, std::size_t layout) {
    const auto wanted = symbols_of(code);
    // The keyboard mapping has a row of symbols for each key. Returns the column in which the third keyboard
    // layout begins, because X does not report it. The third layout is the last one and usually has four
    // columns, so it begins four columns before the end of the row.
    auto third_of = [&](std::size_t row) {
        auto end = table.columns;
        while (end > 8 && table.symbols[row + end - 1] == XCB_NO_SYMBOL) --end;
        return std::max<std::size_t>(end, 8) - 4;
    };
    auto find = [&](std::size_t from, std::size_t to, bool in_third = false) {
        std::vector<std::uint32_t> found;
        for (std::size_t row = 0; row + table.columns <= table.symbols.size(); row += table.columns) {
            const auto begin = in_third ? third_of(row) : 0;
            for (auto column = begin + from; column < std::min(begin + to, table.columns); ++column)
                if (std::ranges::find(wanted, table.symbols[row + column]) != wanted.end()) {
                    found.push_back(std::uint32_t(table.first_key + row / table.columns));
                    break;
                }
        }
        return found;
    };
    // Some virtual-key codes stand for several symbols, like that of AltGr. X may list one of these symbols
    // on an additional key, which hardly any keyboard has. So return all keys that have one of the symbols.
    if (code < character_key && wanted.size() > 1) return find(0, 4);
    // Find the Caps Lock key. Search only the symbols without Shift, because another key may be Caps Lock
    // together with Shift. If nothing is found, the user has given the Caps Lock key another function: then
    // return the key at its usual position.
    if (code == 0x14) {
        auto found = find(0, 1);
        return found.empty() ? std::vector<std::uint32_t>{66} : found;
    }
    const std::size_t in_use = layout == 1 ? 2 : 0, other = 2 - in_use;
    // The right Alt key counts as Alt only if it is one in the current layout. In many layouts it is AltGr,
    // which types characters like "@".
    if (code == 0x12) return find(in_use, in_use + 1, layout > 1);
    for (std::size_t shift : {0, 1}) {
        if (layout > 1)
            if (auto found = find(shift, shift + 1, true); !found.empty()) return found;
        for (auto column : {in_use, other})
            if (auto found = find(column + shift, column + shift + 1); !found.empty()) return found;
    }
    auto found = find(4, table.columns);
    // In most layouts, F13 to F24 cannot be found by their symbols, because they have other symbols there.
    // But their key codes are the same on all keyboards, so use these.
    if (found.empty() && code >= 0x7c && code <= 0x87) return {191 + code - 0x7c};
    return found;
}

namespace {

class X11Keyboard : public Keyboard {
  public:
    explicit X11Keyboard(xcb_connection_t* opened) : connection(opened), thread([this] { run(); }) {}
    ~X11Keyboard() override {
        stopping = true;
        wake();
        thread.join();
        ::close(wake_up);
        xcb_disconnect(connection);
    }

    void watch(std::set<KeyCode> keys, std::function<void(PressedKeys)> changed) override {
        {
            std::lock_guard guard(lock);
            wanted = Watch{std::move(keys), std::move(changed)};
        }
        wake();
    }

  private:
    struct Watch {
        std::set<KeyCode> keys;
        std::function<void(PressedKeys)> changed;
    };

    void wake() { ::eventfd_write(wake_up, 1); }

    void run() {
        pthread_setname_np(pthread_self(), "kq-hotkeys");
        while (!stopping) {
            take_watch();
            while (auto event = owned(xcb_poll_for_event(connection))) take(*event);
            if (xcb_connection_has_error(connection)) {
                log_warning("[hotkeys] the connection to the screen is lost");
                return;
            }
            pollfd ready[] = {{xcb_get_file_descriptor(connection), POLLIN, 0}, {wake_up, POLLIN, 0}};
            const bool hung = std::exchange(screen_hangs, check_for_hang());
            if (hung != screen_hangs) report();
            ::poll(ready, 2, reported.empty() ? -1 : 1000);
            if (ready[1].revents) {
                eventfd_t count;
                ::eventfd_read(wake_up, &count);
            }
        }
    }

    // Whether the X server has stopped answering. While a watched key is pressed, the X server gets a request
    // every second.
    bool check_for_hang() {
        auto now = std::chrono::steady_clock::now();
        void* answer = nullptr;
        if (pending_request && xcb_poll_for_reply(connection, *pending_request, &answer, nullptr))
            pending_request.reset();
        std::free(answer);
        if (!pending_request && !reported.empty() && now - asked >= std::chrono::seconds(1)) {
            pending_request = xcb_get_input_focus(connection).sequence;
            xcb_flush(connection);
            asked = now;
        }
        return pending_request && now - asked >= std::chrono::seconds(3);
    }

    void take_watch() {
        std::optional<Watch> next;
        {
            std::lock_guard guard(lock);
            next.swap(wanted);
        }
        if (!next) return;
        current = std::move(*next);
        select_events(!current.keys.empty());
        read_layout();
        read_pressed();
        report();
    }

    void select_events(bool on) {
        struct {
            xcb_input_event_mask_t header{XCB_INPUT_DEVICE_ALL_MASTER, 1};
            std::uint32_t mask = 0;
        } selection;
        if (on)
            selection.mask = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE |
                             XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS |
                             XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_RELEASE;
        xcb_input_xi_select_events(connection, root, 1, &selection.header);
        xcb_flush(connection);
    }

    void read_layout() {
        for (auto& layout : meanings) layout.clear();
        auto setup = xcb_get_setup(connection);
        std::uint8_t first = setup->min_keycode, count = std::uint8_t(setup->max_keycode - first + 1);
        auto mapping = owned(xcb_get_keyboard_mapping_reply(
            connection, xcb_get_keyboard_mapping(connection, first, count), nullptr));
        if (!mapping) return;
        const xcb_keysym_t* symbols = xcb_get_keyboard_mapping_keysyms(mapping.get());
        const KeyTable table{
            first,
            mapping->keysyms_per_keycode,
            {symbols, symbols + xcb_get_keyboard_mapping_keysyms_length(mapping.get())},
        };
        for (KeyCode code : current.keys)
            for (std::size_t layout = 0; layout < meanings.size(); ++layout) {
                if (auto button = mouse_button(code)) meanings[layout][*button].insert(code);
                for (Button key : keys_for(code, table, layout)) meanings[layout][key].insert(code);
            }
    }

    std::unique_ptr<xcb_input_xi_query_pointer_reply_t, XcbFreed> ask_pointer() {
        auto device = owned(xcb_input_xi_get_client_pointer_reply(
            connection, xcb_input_xi_get_client_pointer(connection, XCB_NONE), nullptr));
        if (!device) return {};
        return owned(xcb_input_xi_query_pointer_reply(
            connection, xcb_input_xi_query_pointer(connection, root, device->deviceid), nullptr));
    }

    // Returns the number of the current keyboard layout. X does not report when the layout changes, so this
    // requests it each time. The number is the sum of three fields in the reply. X also has a field for this
    // sum, `effective`, but leaves it empty.
    std::size_t layout_in_use() {
        auto pointer = ask_pointer();
        if (!pointer) return 0;
        auto& group = pointer->group;
        return std::min(std::size_t(group.base + group.latched + group.locked), meanings.size() - 1);
    }

    void press(Button button) {
        const auto& first = meanings[0][button];
        bool is_same = std::ranges::all_of(meanings, [&](auto& layout) { return layout[button] == first; });
        pressed.try_emplace(button, is_same ? first : meanings[layout_in_use()][button]);
    }

    void read_pressed() {
        pressed.clear();
        if (current.keys.empty()) return;
        if (auto keys = owned(xcb_query_keymap_reply(connection, xcb_query_keymap(connection), nullptr)))
            for (Button key = 0; key < 256; ++key)
                if (keys->keys[key / 8] >> (key % 8) & 1) press(key);
        auto pointer = ask_pointer();
        if (!pointer) return;
        const std::uint32_t* mask = xcb_input_xi_query_pointer_buttons(pointer.get());
        for (Button button = 0; button < 32u * pointer->buttons_len; ++button)
            if (mask[button / 32] >> (button % 32) & 1) press(first_mouse_button + button);
    }

    void take(const xcb_generic_event_t& event) {
        if ((event.response_type & 0x7f) == XCB_MAPPING_NOTIFY) {
            read_layout();
            return;
        }
        if ((event.response_type & 0x7f) != XCB_GE_GENERIC) return;
        auto& raw = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(event);
        if (raw.extension != extension) return;
        switch (raw.event_type) {
            case XCB_INPUT_RAW_KEY_PRESS:
                press(raw.detail);
                break;
            case XCB_INPUT_RAW_KEY_RELEASE:
                pressed.erase(raw.detail);
                break;
            case XCB_INPUT_RAW_BUTTON_PRESS:
                press(first_mouse_button + raw.detail);
                break;
            case XCB_INPUT_RAW_BUTTON_RELEASE:
                pressed.erase(first_mouse_button + raw.detail);
                break;
            default:
                return;
        }
        if (watched_pressed() != reported) report();
    }

    std::set<KeyCode> watched_pressed() const {
        std::set<KeyCode> keys;
        for (auto& [button, codes] : pressed) keys.insert(codes.begin(), codes.end());
        return keys;
    }

    void report() {
        reported = watched_pressed();
        if (!screen_hangs) is_in_front = !reported.empty() && own_window_in_front();
        if (current.changed) current.changed({reported, is_in_front, screen_hangs});
    }

    std::uint32_t property(xcb_window_t window, xcb_atom_t name) const {
        auto reply = ask_property(connection, window, name, 1).answer();
        auto value = items<std::uint32_t>(reply.get());
        return value.empty() ? 0 : value[0];
    }

    bool own_window_in_front() const {
        xcb_window_t window = property(root, active_window);
        return window && property(window, window_process) == std::uint32_t(::getpid());
    }

    xcb_connection_t* const connection;
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
    const std::uint8_t extension = xcb_get_extension_data(connection, &xcb_input_id)->major_opcode;
    const xcb_atom_t active_window = atom_named(connection, "_NET_ACTIVE_WINDOW"),
                     window_process = atom_named(connection, "_NET_WM_PID");

    // Only the keyboard's thread uses the following members.
    Watch current;
    // For each keyboard layout, this maps the keys and mouse buttons to the watched key codes that they stand
    // for.
    std::array<std::map<Button, std::set<KeyCode>>, 3> meanings;
    // The keys and mouse buttons that the user holds now. For each of them, this stores which key codes it
    // stood for when it was pressed.
    std::map<Button, std::set<KeyCode>> pressed;
    std::set<KeyCode> reported;
    bool is_in_front = false, screen_hangs = false;
    std::optional<unsigned> pending_request;  // number of the request that has no reply yet
    std::chrono::steady_clock::time_point asked;

    std::mutex lock;
    std::optional<Watch> wanted;
    const int wake_up = ::eventfd(0, EFD_CLOEXEC);
    std::atomic<bool> stopping = false;
    std::thread thread;
};

class NoKeyboard : public Keyboard {
    void watch(std::set<KeyCode>, std::function<void(PressedKeys)>) override {}
    bool sees_all_keys() const override { return false; }
};

}  // namespace

std::unique_ptr<Keyboard> make_keyboard() {
    // On Wayland the X server receives keys only while a window that uses X has the focus. It would miss the
    // release of a push-to-talk key, and the microphone would stay open. So use the desktop's shortcuts
    // there, and not the X server.
    if (const char* wayland = std::getenv("WAYLAND_DISPLAY"); wayland && *wayland) {
        log_info("[hotkeys] Wayland shows keys only to the window in front");
        return make_desktop_keyboard();
    }
    // Require XInput 2.1. Since that version, events arrive even if another program has grabbed the keyboard.
    auto connection = xcb_connect(nullptr, nullptr);
    if (!xcb_connection_has_error(connection) && xcb_get_extension_data(connection, &xcb_input_id)->present) {
        auto version = owned(xcb_input_xi_query_version_reply(
            connection, xcb_input_xi_query_version(connection, 2, 2), nullptr));
        if (version && version->major_version * 100 + version->minor_version >= 201)
            return std::make_unique<X11Keyboard>(connection);
    }
    xcb_disconnect(connection);
    log_warning("[hotkeys] keys cannot be watched: no X server with XInput 2.1");
    return std::make_unique<NoKeyboard>();
}

}  // namespace kq
