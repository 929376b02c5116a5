#pragma once

#include "features/plugins/plugins.h"
#include "features/windows/windows.h"

namespace kq {

// Calls by which a plugin speaks to the user: "dialog.open" and its like, one dialog at a time, and
// "shell.open".
void serve_user_calls(Plugins& plugins, Windows& windows);

// What a page in one of the plugin's windows asks by alert(), confirm() or prompt(), which is the `kind`.
Task<Json> ask_for_page(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                        std::string window, Json question);

// What a plugin, or a page of its windows, wants to show in the user's browser or mail program: only so much
// in a short time.
Result<> open_plugin_link(Plugins& plugins, RunningPlugin& plugin, const std::string& address);
// The same where the user may not have pressed anything for it: it waits as windows of plugins do, since the
// browser takes the keyboard, too.
Task<> follow_plugin_link(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                          std::string address);
bool is_openable_url(std::string_view text);  // https, http or mailto

// Of a dialog that the plugin opens: the user always sees who asks.
std::string plugin_dialog_title(const PluginManifest& plugin, std::string_view title = {});
// May block. Whoever confirms one for folders without thinking gives nothing away: it begins where the plugin
// may read.
FileDialog plugin_file_dialog(const PluginPage& plugin, const Json& arguments, bool save);

}  // namespace kq
