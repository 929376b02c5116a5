#pragma once

#include "features/plugins/plugins.h"
#include "features/windows/windows.h"

namespace kq {

// Serves calls by which a plugin speaks to the user: "dialog.open" and other dialogs, one at a time, and
// "shell.open".
void serve_user_calls(Plugins& plugins, Windows& windows);

// Shows a dialog for a page in one of the plugin's windows that has called `alert`, `confirm` or `prompt`.
// The question's `kind` names the function.
Task<Json> ask_for_page(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                        std::string window, Json question);

// Opens a link for a plugin, or for a page in its windows, in the user's browser or mail program. A rate
// limit prevents a flood of links.
Result<> open_plugin_link(Plugins& plugins, RunningPlugin& plugin, const std::string& address);
// Like `open_plugin_link`, for links that may open without a click of the user. While the program shows a
// question that plugins must not cover, the link waits: otherwise the browser would take the keyboard focus.
Task<> follow_plugin_link(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                          std::string address);
bool is_openable_url(std::string_view text);  // https, http or mailto

// The title of a dialog that the plugin opens. It always begins with the plugin's name, so that the user sees
// who asks.
std::string plugin_dialog_title(const PluginManifest& plugin, std::string_view title = {});
// The dialog in which the user picks files or folders for the plugin. A dialog for folders opens in a folder
// that the plugin may read anyway, so that a user who confirms by accident grants nothing new. May block.
FileDialog plugin_file_dialog(const PluginPage& plugin, const Json& arguments, bool save);

}  // namespace kq
