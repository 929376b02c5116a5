#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace kq {

// A key or mouse button, as a virtual-key code: 0x41 is A, 0x70 is F1, 0x05 is the first extra mouse button.
// Some keys have no such code. Their `KeyCode` is `character_key` plus the Unicode number of a character that
// the key types, for example character_key + 0xE4 for "ä".
using KeyCode = std::uint32_t;
constexpr KeyCode character_key = 0x10000;

// The accents of dead keys. A dead key types nothing by itself, but adds its accent to the next letter. X and
// Qt number the dead keys in this order.
constexpr std::u32string_view accents = U"`´^~¯˘˙¨˚˝ˇ¸˛";

struct PressedKeys {
    std::set<KeyCode> keys;            // the watched keys that are pressed now
    bool own_window_in_front = false;  // whether a window of this program has the focus
    bool screen_hangs = false;         // the X server hangs, so the release of keys is not reported
};

// An action with a global keyboard shortcut. For desktops on which programs cannot watch keys themselves.
struct Shortcut {
    std::string id;
    std::string description;  // shown in the desktop's settings, where the user chooses keys
    std::string wish;         // keys that the program suggests, like "CTRL+F8"; may be empty
    bool operator==(const Shortcut&) const = default;
};

struct DesktopShortcuts {
    // The keys of each shortcut as the desktop describes them, by the shortcut's id. Shortcuts without keys
    // are not in this map.
    std::map<std::string, std::string> keys;
    std::set<std::string> pressed;  // ids of the pressed shortcuts
    // The desktop has asked the user whether the program may have these shortcuts, and they have said no. The
    // desktop would ask them again at each start.
    bool is_refused = false;
};

// Watches keys and mouse buttons, whichever window has the focus.
class Keyboard {
  public:
    virtual ~Keyboard() = default;

    // Reports which of these keys are pressed: soon after this call, and after each change. The new keys
    // replace those of earlier calls. If `keys` is empty, nothing is watched. `changed` runs on a thread of
    // the keyboard and must not wait.
    virtual void watch(std::set<KeyCode> keys, std::function<void(PressedKeys)> changed) = 0;
    // Whether the program can watch keys in all windows. If not, its pages still get the keys that the user
    // types into them.
    virtual bool sees_all_keys() const { return true; }

    // Asks the desktop to watch these shortcuts. They replace earlier ones, and an empty list ends the
    // request. `changed` runs on a thread of the keyboard and must not wait. It gets nullopt if the desktop
    // does not watch shortcuts for programs.
    virtual void watch_shortcuts(std::vector<Shortcut>,
                                 std::function<void(std::optional<DesktopShortcuts>)> changed) {
        changed({});
    }
    virtual void open_shortcut_settings() {}  // opens the desktop's own settings
    // Call this when `register_program` has registered the program with the desktop. Some desktops refuse
    // global shortcuts to programs that are not registered, so the keyboard then asks again.
    virtual void program_is_registered() {}
};

// Creates the keyboard for the user's desktop. On Wayland, programs cannot watch keys. There the keyboard
// never reports a pressed key, but the desktop may offer shortcuts.
std::unique_ptr<Keyboard> make_keyboard();
std::unique_ptr<Keyboard> make_desktop_keyboard();  // cannot watch keys, but the desktop may offer shortcuts

}  // namespace kq
