#pragma once

#include "features/plugins/plugins.h"
#include "features/voice/talk_keys.h"

namespace kq {

// Calls about keys that work in every window: "shortcut.register" and its like. The plugin hears of a press
// as the event "__shortcut".
void serve_shortcut_calls(Plugins& plugins, TalkKeys& keys);

// Also once the user has decided which of them it may have.
void watch_shortcuts(Plugins& plugins, TalkKeys& keys, std::shared_ptr<RunningPlugin> plugin);

// What plugins write as "CommandOrControl+Shift+X", in the words of parse_hotkey. Fails for what is no key,
// for keys that only type text: whoever hears them reads passwords; and for clicks, which are meant for what
// lies under the pointer.
Result<std::string> plugin_hotkey(std::string_view accelerator);

// Whether he who presses it wants something of the plugin. He may also write, or close its windows.
bool asks_for_plugin(std::string_view accelerator);

}  // namespace kq
