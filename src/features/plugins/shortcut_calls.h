#pragma once

#include "features/plugins/plugins.h"
#include "features/voice/talk_keys.h"

namespace kq {

// Serves calls about global shortcuts (keys that work in every window), like "shortcut.register". The plugin
// gets the event "__shortcut" when the user presses one.
void serve_shortcut_calls(Plugins& plugins, TalkKeys& keys);

// Watches the keys that the plugin has registered. Call it after each change, and when the user has decided
// about keys of the number pad.
void watch_shortcuts(Plugins& plugins, TalkKeys& keys, std::shared_ptr<RunningPlugin> plugin);

// Turns a shortcut as plugins write it, "CommandOrControl+Shift+X", into a text for `parse_hotkey`. Fails for
// unknown keys. Fails for keys that only type text, because a plugin that hears them can read passwords.
// Fails for mouse buttons, because a click is meant for what lies under the pointer.
Result<std::string> plugin_hotkey(std::string_view accelerator);

// Whether a user who presses this shortcut surely wants the plugin to react. Returns false for keys that the
// user also presses to write, or to close the plugin's windows.
bool asks_for_plugin(std::string_view accelerator);

}  // namespace kq
