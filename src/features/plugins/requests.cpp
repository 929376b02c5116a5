/*
 * Answers the requests that list, switch, restart and open plugins, and connects the plugins to
 * the program's windows, tabs, voice and shortcuts. A request's function looks up the plugin
 * through `PluginList`, does its file work on the runtime's pool, and then starts, stops or asks
 * the plugin through `Plugins`. `enable` and `disable` hold the lock `Plugins::changes` from the
 * lookup until their write is done. `add_plugins` registers the plugins' calls and the requests
 * first; the scripts start later, on an event of the main window.
 */
#include "base/data_folder.h"
#include "base/log.h"
#include "base/text.h"
#include "features/features.h"
#include "features/plugins/agreements.h"
#include "features/plugins/connection_calls.h"
#include "features/plugins/installation.h"
#include "features/plugins/news.h"
#include "features/plugins/plugin_list.h"
#include "features/plugins/shortcut_calls.h"
#include "features/plugins/user_calls.h"
#include "features/plugins/voice_calls.h"
#include "features/plugins/window_calls.h"
#include "features/program.h"
#include "features/voice/voice.h"
#include "features/windows/windows.h"

namespace kq {
namespace {

// How long `open_ui` waits for the plugin's own `openUi` to answer.
constexpr seconds patience_to_open{30};

// By switching a plugin on, the user agrees to all permissions that it asks for.
Task<Json> enable(PluginList list, IpcRequest& request) {
    // Take the lock before the lookup, so that no other holder changes the folder between reading
    // the entry and writing the switch.
    auto turn = co_await list.plugins.changes.take(list.program.runtime);
    auto entry = CO_TRY(co_await list.find(request));
    if (auto& problem = entry.plugin.problem; !problem.text.empty())
        co_return std::unexpected(failed_start(problem));
    // The agreement is written first: if that fails, `TRY` leaves the lambda and the switch stays
    // as it was.
    CO_TRY(co_await list.program.runtime.on_pool(
        [data = list.program.data, plugin = entry.plugin]() -> Result<> {
            TRY(agree_to_plugin(data, plugin.manifest));
            return write_plugin_switch(plugin.folder, true);
        }));
    // No plugin starts while the lock is taken, so `start` below could not finish if this function
    // still held it.
    turn.reset();
    list.tell();
    // If the start fails, the request fails too, but the agreement and the switch stay written.
    CO_TRY(co_await list.start(std::move(entry.plugin)));
    co_return co_await list.as_json();
}

Task<Json> disable(PluginList list, IpcRequest& request) {
    auto turn = co_await list.plugins.changes.take(list.program.runtime);
    auto entry = CO_TRY(co_await list.find(request));
    auto written = co_await list.program.runtime.on_pool([folder = entry.plugin.folder]() -> Result<> {
        std::error_code unknown;
        // The plugin's folder stores whether the plugin is switched on. If the folder has been deleted by
        // hand, nothing has to be written.
        if (!fs::exists(folder, unknown) && expect_data_folder(folder)) return {};
        // Also reached if the folder seems to be missing but `expect_data_folder` reports an
        // error, because `fs::exists` returns false for a failed check, too.
        return write_plugin_switch(folder, false);
    });
    turn.reset();
    list.tell();
    co_await list.plugins.stop(entry.plugin.manifest.id);
    // The result of the write is checked only here, so that the plugin is ended even if its switch
    // could not be written.
    CO_TRY(written);
    co_return co_await list.as_json();
}

// The user's answer to the question whether the plugin may hear keys of the number pad.
Task<Json> answer_digits(PluginList list, TalkKeys& keys, IpcRequest& request) {
    auto plugin = list.plugins.find(text_at(request.payload, "id"));
    // An answer that comes too late, when the plugin has ended or no longer waits for one, is
    // dropped without storing a decision.
    if (!plugin || !plugin->wants_number_pad) co_return Json();
    CO_TRY(co_await list.program.runtime.on_pool(
        [data = list.program.data, id = plugin->manifest.id, may = flag_at(request.payload, "allowed")] {
            return decide_on_number_pad(data, id, may);
        }));
    // Must follow the write, because it reads the decision anew and clears `wants_number_pad`.
    // After a "no", for example, the shortcut "Num5" is left out, while "Ctrl+F5" stays.
    watch_shortcuts(list.plugins, keys, plugin);
    co_return Json();
}

// Starts the plugin anew, with all changes in its folder.
Task<Json> restart(PluginList list, IpcRequest& request) {
    // The plugin is ended before anything is checked. If a check below fails, it stays ended.
    co_await list.plugins.stop(text_or_member(request.payload, "id"));
    list.tell();
    auto [installed, new_permissions, origin] = CO_TRY(co_await list.find(request));
    // A plugin with a problem is not reported as merely disabled, since that would hide the
    // problem.
    if (!installed.enabled && installed.problem.text.empty())
        co_return fail("Plugin disabled: " + installed.manifest.id);
    // A plugin that asks for new permissions is not started, and this is no error: the answer is
    // the list as usual. `enable` is where the user agrees to them.
    if (!new_permissions) CO_TRY(co_await list.start(std::move(installed)));
    co_return co_await list.as_json();
}

// Opens the folder of one plugin, or the folder of all plugins if the request names none.
Task<Json> open_folder(PluginList list, IpcRequest& request) {
    auto folder = list.plugins.folder();
    if (text_or_member(request.payload, "id").empty())
        co_await list.program.runtime.on_pool([folder] {
            // The common folder may not exist yet. If it cannot be created, opening it is tried
            // all the same.
            std::error_code ignored;
            return fs::create_directories(folder, ignored);
        });
    else
        folder = CO_TRY(co_await list.find(request)).plugin.folder;
    list.program.desktop.open_with_system(folder.string());
    co_return Json();
}

Task<Json> open_ui(PluginList list, IpcRequest& request) {
    auto [installed, new_permissions, origin] = CO_TRY(co_await list.find(request));
    const std::string id = installed.manifest.id;
    if (!installed.enabled) co_return fail("Plugin disabled: " + id);
    // With new permissions, only a plugin that already runs may go on. It is not started a second
    // time, so it keeps running as it was loaded.
    if (new_permissions && !list.plugins.find(id)) co_return fail("Plugin not running: " + id);
    CO_TRY(co_await list.start(installed));
    // Look the plugin up only after the wait: it may have ended in the meantime.
    auto plugin = list.plugins.find(id);
    if (!plugin) co_return fail("Plugin not running: " + id);
    // The user has just asked for a window, so an earlier ban on new windows ends. The zero time
    // lies in the past.
    plugin->unwanted_until = {};
    if (plugin->can_open) {
        // The script's own function comes before the manifest's address. If it fails, the request
        // fails, and the address is not tried.
        CO_TRY(co_await list.plugins.ask(plugin, "openUi", patience_to_open));
        co_return Json{{"ok", true}};
    }
    auto& ui = plugin->manifest.ui;
    // A manifest without `ui`, without an address or with only blanks in it gives an empty text
    // here.
    std::string address(trim(ui ? ui->main_window_url.value_or("") : ""));
    if (address.empty()) co_return fail("failure.pluginNoWindow");
    if (auto opened = open_plugin_link(list.plugins, *plugin, address); !opened)
        log_warning("[plugins] blocked mainWindowUrl of " + id);
    co_return Json{{"ok", true}, {"mainWindowUrl", address}};
}

}  // namespace

// Plugins are programs by other people that run inside this program. Each has a folder below "plugins".
// Plugins that are switched on start once the main window's page is loaded, and end when the main window
// closes.
void add_plugins(Program& program) {
    auto& plugins =
        program.keep<Plugins>(Plugins::Needs{.runtime = program.runtime,
                                             .desktop = program.desktop,
                                             .data_dir = program.data,
                                             .page_file = [read = program.read_asset](std::string_view name) {
                                                 // The lambda has its own copy of `read_asset`,
                                                 // because `page_file` is called on any thread.
                                                 return read("/plugin-pages/" + std::string(name));
                                             }});
    // Register the calls before any plugin starts, so that a script finds them from its first line
    // on.
    serve_user_calls(plugins, program.windows);
    serve_news(plugins, program.tabs);
    serve_connection_calls(plugins, program.tabs);
    serve_voice_calls(plugins, program.get<Voice>());
    auto& keys = program.get<Voice>().keys;
    serve_shortcut_calls(plugins, keys);
    serve_window_calls(plugins, program.windows);

    // This comes before the requests are registered and before the first start, so neither meets
    // the folders earlier.
    finish_plugin_changes(plugins.folder());
    const PluginList list{program, plugins};
    plugins.changed = [list] { list.tell(); };
    program.router.add("plugins:list", [list](IpcRequest&) { return list.as_json(); });
    // `enable` is a coroutine and takes `list` by value, so it has its own copy while it waits. It
    // takes the request by reference, so the request must live until the task is done.
    program.router.add("plugins:enable", [list](IpcRequest& request) { return enable(list, request); });
    program.router.add("plugins:disable", [list](IpcRequest& request) { return disable(list, request); });
    // `keys` is a reference to a member of `Voice`, so the lambda may keep it after this function
    // has returned.
    program.router.add("plugins:answer-digits",
                       [list, &keys](IpcRequest& request) { return answer_digits(list, keys, request); });
    program.router.add("plugins:restart", [list](IpcRequest& request) { return restart(list, request); });
    program.router.add("plugins:open-folder",
                       [list](IpcRequest& request) { return open_folder(list, request); });
    program.router.add("plugins:open-ui", [list](IpcRequest& request) { return open_ui(list, request); });

    add_plugin_installation(list);

    program.windows.follow([list, begun = false](const WindowEvent& event) mutable {
        if (event.window != "main") return;
        // The page can load more than once, but the plugins start only the first time. `begun` is
        // set only by this kind of event, because `&&` skips the exchange for others.
        if (event.kind == WindowEvent::Kind::page_loaded && !std::exchange(begun, true))
            list.program.runtime.spawn(list.start_enabled());
        if (event.kind == WindowEvent::Kind::destroyed) list.plugins.stop_all();
    });
    // Ends the plugins also if the program ends without the main window's `destroyed` event. So
    // `stop_all` may be called twice.
    program.last_tasks.push_back([&plugins]() -> Task<> {
        plugins.stop_all();
        co_return Result<>();
    });
}

}  // namespace kq
