/*
 * Puts a plugin's requests for dialogs and links before the user. File dialogs, messages and
 * questions from pages go the same way: take the plugin's dialog slot, wait for protected
 * questions, check that the plugin still runs, then show the dialog. The check comes last because
 * the plugin may stop during either wait. Links pass a check of address and rate first; then
 * `open_plugin_link` opens at once, while `follow_plugin_link` waits for protected questions but
 * takes no slot. The slot and the rate limit live in `UserCalls`, which these paths share.
 */
#include "features/plugins/user_calls.h"

#include "base/clean_text.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/plugins/paths.h"
#include "features/plugins/rate_limit.h"
#include "features/windows/links.h"
#include "runtime/semaphore.h"

namespace kq {
namespace {

constexpr std::size_t longest_link = 65'536, longest_message = 4000, longest_title = 300, most_filters = 100;

// Kept with the running plugin, so that one plugin's open dialog or burst of links does not hold
// up another plugin.
struct UserCalls {
    Semaphore dialogs{1};
    RateLimit links{10, seconds(10)};
};

// The folder in which a file dialog for the plugin opens:
// - the folder that the plugin has named, or that of the file that it has named, if the plugin may read it,
// - else the plugin's own folder, if the user has to pick a folder: pressing Enter there grants nothing new,
// - else the folder in which the user has picked a file last.
std::string start_of(const PluginFiles& files, std::string_view wanted, FileDialog::Kind kind) {
    const bool save = kind == FileDialog::Kind::save;
    const bool picks_folders = kind == FileDialog::Kind::folder || kind == FileDialog::Kind::several_folders;
    auto path = plugin_path(files.folder, wanted);
    // Gives the folder only if the plugin may read it and it is a directory. Because of `error`, a
    // failed lookup counts as "no directory" instead of throwing.
    auto open_folder = [&](const fs::path& folder) {
        auto place = readable_place(files, folder);
        std::error_code error;
        return place && fs::is_directory(*place, error) ? place : std::nullopt;
    };
    if (!wanted.empty())
        if (auto folder = open_folder(path)) return *folder;
    // A bare name like "report.txt" names no folder, so its parent is not tried, and a save dialog
    // starts with just the name.
    const bool names_folder = wanted.find_first_of("/\\") != wanted.npos;
    auto folder = names_folder ? open_folder(path.parent_path()) : std::nullopt;
    if (picks_folders) return folder.value_or(files.folder);
    // The file name survives even if its folder is unusable: "private/a.txt" then becomes "a.txt".
    if (save && !wanted.empty()) return folder.value_or("") / safe_file_name(path.filename().native());
    return folder.value_or("");
}

std::vector<FileFilter> read_filters(const Json& arguments) {
    std::vector<FileFilter> filters;
    auto list = member(arguments, "filters");
    if (!list || !list->is_array()) return filters;
    for (auto& item : *list) {
        // Counts the filters kept so far, so skipped ones do not use up the limit.
        if (filters.size() == most_filters) break;
        FileFilter filter{text_at(item, "name"), texts_at(item, "extensions")};
        // A filter without extensions, or with "*" among them, is dropped whole: ["png", "*"] does
        // not become a filter for "png".
        if (filter.extensions.empty() || std::ranges::find(filter.extensions, "*") != filter.extensions.end())
            continue;
        filters.push_back(std::move(filter));
    }
    return filters;
}

// The dialog belongs to the plugin's hidden window: it closes with that window, and blocks no other.
Task<Json> choose_files(Plugins& plugins, Windows& windows, PluginCall call, bool save) {
    auto& plugin = *call.plugin;
    // Finding the start folder touches the file system and may block, so the dialog is prepared on
    // another thread, before the slot is taken.
    auto dialog = CO_TRY(co_await plugins.needs.runtime.on_thread(
        [page = PluginPage{plugin.manifest, plugin.files}, arguments = std::move(call.arguments), save] {
            return plugin_file_dialog(page, arguments, save);
        }));
    // `turn` holds the slot until this coroutine ends, so a second dialog of the plugin waits here
    // while the first is open.
    auto turn = co_await plugin.of<UserCalls>().dialogs.take(plugins.needs.runtime);
    co_await windows.wait_for_protected_questions();
    CO_TRY(plugin.still_runs());
    dialog.window = plugin.window;
    auto paths = co_await plugins.needs.desktop.choose_files(std::move(dialog));
    // Must come before the loop below, which rewrites the paths into the form that plugins see.
    plugins.add_picked_files(plugin, paths);
    for (auto& path : paths) path = path_for_plugin(path);
    if (!save) co_return Json{{"canceled", paths.empty()}, {"filePaths", paths}};
    // A cancelled save dialog has no path, and `front` on an empty list would be undefined
    // behaviour. The answer then leaves out "filePath".
    if (paths.empty()) co_return Json{{"canceled", true}};
    co_return Json{{"canceled", false}, {"filePath", paths.front()}};
}

Task<Json> show_message(Plugins& plugins, Windows& windows, PluginCall call) {
    auto& plugin = *call.plugin;
    auto turn = co_await plugin.of<UserCalls>().dialogs.take(plugins.needs.runtime);
    co_await windows.wait_for_protected_questions();
    CO_TRY(plugin.still_runs());
    co_await plugins.needs.desktop.show_message(
        {.window = plugin.window,
         .title = plugin_dialog_title(plugin.manifest, trimmed_text_at(call.arguments, "title")),
         .text = first_characters(text_at(call.arguments, "message"), longest_message),
         .buttons = {"OK"}});
    // OK is the only button, so the answer is its index, 0, however the dialog was closed.
    co_return Json{{"response", 0}, {"checkboxChecked", false}};
}

Result<> check_link(Plugins& plugins, RunningPlugin& plugin, const std::string& address) {
    if (address.size() > longest_link || !is_openable_url(address))
        return fail("Nur http(s)- und mailto-Links können geöffnet werden");
    if (!plugin.of<UserCalls>().links.take(plugins.needs.runtime.now()))
        return fail("Zu viele Links in kurzer Zeit");
    return {};
}

// Checks nothing itself: callers must have passed `check_link` first.
Result<> open_checked_link(Plugins& plugins, const std::string& address) {
    if (!open_outside(plugins.needs.runtime, plugins.needs.desktop, address))
        return fail("Der Link kann nicht geöffnet werden");
    return {};
}

}  // namespace

// `plugin` is held as a shared pointer by value, which keeps the object alive over the waits, even
// if the plugin is stopped meanwhile. `still_runs` then ends the call.
Task<Json> ask_for_page(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                        std::string window, Json question) {
    auto& desktop = plugins.needs.desktop;
    auto turn = co_await plugin->of<UserCalls>().dialogs.take(plugins.needs.runtime);
    co_await windows.wait_for_protected_questions();
    CO_TRY(plugin->still_runs());
    MessageDialog dialog{.window = std::move(window),
                         .title = plugin_dialog_title(plugin->manifest),
                         .text = first_characters(text_at(question, "message"), longest_message),
                         .buttons = {"OK"}};
    const auto kind = text_at(question, "kind");
    // A kind other than "alert" gets a way to cancel, even an unknown one, which is then treated
    // like "confirm".
    if (kind != "alert") dialog.buttons.push_back(lookup_translation("common.cancel"));
    if (kind == "prompt") {
        auto text = co_await desktop.ask_for_text(std::move(dialog), text_at(question, "text"));
        // An empty text that the user confirms stays "", while no text at all becomes null, so the
        // page can tell them apart.
        co_return text ? Json(*text) : Json();
    }
    // True only for OK, so cancelling a "confirm" gives false.
    co_return co_await desktop.show_message(std::move(dialog)) == "OK";
}

// Gives "Plugin Notes: Export" for the name "Notes" and the title "Export", or "Plugin Notes"
// without a title. Name and title are shortened separately, so a long title cannot push out the
// name.
std::string plugin_dialog_title(const PluginManifest& plugin, std::string_view wanted) {
    auto title = clean_line(wanted);
    return "Plugin " + first_characters(clean_line(plugin.name), 60) +
           (title.empty() ? "" : ": " + first_characters(title, longest_title));
}

FileDialog plugin_file_dialog(const PluginPage& plugin, const Json& arguments, bool save) {
    auto properties = texts_at(arguments, "properties");
    auto has = [&](const char* name) { return std::ranges::find(properties, name) != properties.end(); };
    using Kind = FileDialog::Kind;
    bool several = has("multiSelections"), folders = has("openDirectory");
    // `save` wins over the properties. Otherwise "openDirectory" with "multiSelections" gives
    // several folders, and neither of them gives a single file. The kind is settled first because
    // `start_of` depends on it.
    const Kind kind = save                 ? Kind::save
                      : folders && several ? Kind::several_folders
                      : folders            ? Kind::folder
                      : several            ? Kind::open_several
                                           : Kind::open;
    return {.kind = kind,
            .title = plugin_dialog_title(plugin.manifest, trimmed_text_at(arguments, "title")),
            .start = start_of(plugin.files, trimmed_text_at(arguments, "defaultPath"), kind),
            .filters = read_filters(arguments)};
}

bool is_openable_url(std::string_view text) {
    auto address = ascii_lower(trim(text));
    return address.starts_with("https://") || address.starts_with("http://") ||
           address.starts_with("mailto:");
}

Result<> open_plugin_link(Plugins& plugins, RunningPlugin& plugin, const std::string& address) {
    TRY(check_link(plugins, plugin, address));
    return open_checked_link(plugins, address);
}

Task<> follow_plugin_link(Plugins& plugins, Windows& windows, std::shared_ptr<RunningPlugin> plugin,
                          std::string address) {
    // Comes before the wait, so links that are still waiting already count towards the rate limit.
    // Otherwise a plugin could pile them up behind a question and release them together.
    CO_TRY(check_link(plugins, *plugin, address));
    co_await windows.wait_for_protected_questions();
    CO_TRY(plugin->still_runs());
    co_return open_checked_link(plugins, address);
}

void serve_user_calls(Plugins& plugins, Windows& windows) {
    // `save` is captured by value, because the loop variable is gone when a call arrives.
    // `plugins` and `windows` are captured by reference and must outlive the handlers.
    for (bool save : {false, true})
        plugins.serve(save ? "dialog.save" : "dialog.open", [&plugins, &windows, save](PluginCall call) {
            return choose_files(plugins, windows, std::move(call), save);
        });
    plugins.serve("dialog.message", [&plugins, &windows](PluginCall call) {
        return show_message(plugins, windows, std::move(call));
    });
    plugins.serve("shell.open", [&plugins, &windows](PluginCall call) -> Task<Json> {
        // A refused or failed link ends the call with its error; success is answered with null.
        CO_TRY(co_await follow_plugin_link(plugins, windows, call.plugin, text_at(call.arguments, "url")));
        co_return Json();
    });
}

}  // namespace kq
