#include "base/log.h"
#include "base/text.h"
#include "features/features.h"
#include "features/plugins/agreements.h"
#include "features/plugins/connection_calls.h"
#include "features/plugins/news.h"
#include "features/plugins/shortcut_calls.h"
#include "features/plugins/user_calls.h"
#include "features/plugins/voice_calls.h"
#include "features/plugins/window_calls.h"
#include "features/program.h"
#include "features/voice/voice.h"
#include "features/windows/windows.h"
#include "ipc/events.h"
#include "runtime/turns.h"

namespace kq {
namespace {

constexpr seconds patience_to_open{30};

// Why a plugin does not start stands in the list: pages need not tell it twice.
constexpr const char* start_failed = "plugin-start";

struct PluginList {
    Program& program;
    Plugins& plugins;
    struct News {
        Turns turns{1};
        bool are_due = false;
    };
    std::shared_ptr<News> news = std::make_shared<News>();

    struct Entry {
        InstalledPlugin plugin;
        std::optional<std::vector<std::string>> new_permissions;  // to agree to before it starts
    };
    Task<std::vector<Entry>> read() const {
        auto entries =
            CO_TRY(co_await program.runtime.on_pool([folder = plugins.folder(), data = program.data] {
                std::vector<Entry> entries;
                auto installed = list_installed_plugins(folder);
                agree_to_earlier_plugins(data, installed);
                for (auto& plugin : installed) {
                    auto wanted =
                        plugin.problem.empty() ? new_plugin_permissions(data, plugin.manifest) : std::nullopt;
                    entries.push_back({std::move(plugin), std::move(wanted)});
                }
                return entries;
            }));
        // One that runs can be switched off, even if somebody has taken its folder away.
        for (auto& plugin : plugins.all()) {
            auto entry = std::ranges::find_if(
                entries, [&](auto& each) { return each.plugin.manifest.id == plugin->manifest.id; });
            if (entry == entries.end()) entry = entries.insert(entry, Entry{{.problem = "gone"}, {}});
            if (!entry->plugin.problem.empty())
                entry->plugin = {plugin->manifest, plugin->files.folder, !plugin->is_ending};
        }
        co_return entries;
    }

    Task<Json> as_json() const {
        auto list = Json::array();
        for (auto& [installed, new_permissions] : CO_TRY(co_await read())) {
            auto plugin = plugins.find(installed.manifest.id);
            auto entry = plugin_entry_to_json(installed, plugin != nullptr, plugin && plugin->can_open);
            if (plugin && !plugin->has_started) entry["starting"] = true;
            if (new_permissions) entry["newPermissions"] = *new_permissions;
            if (auto error = plugins.error_of(installed.manifest.id); !error.empty()) entry["error"] = error;
            if (!installed.problem.empty())
                entry.update({{"error", installed.problem}, {"unreadable", true}});
            list.push_back(std::move(entry));
        }
        co_return list;
    }

    Task<Entry> find(const IpcRequest& request) const {
        auto id = text_or_member(request.payload, "id");
        if (!is_valid_plugin_id(id)) co_return fail(invalid_plugin_id_text(id));
        for (auto& entry : CO_TRY(co_await read()))
            if (entry.plugin.manifest.id == id) co_return std::move(entry);
        co_return fail("Plugin not found: " + id);
    }

    Task<> start_enabled() const {
        std::vector<InstalledPlugin> enabled;
        for (auto& [plugin, new_permissions] : CO_TRY(co_await read()))
            if (plugin.enabled && !new_permissions) enabled.push_back(std::move(plugin));
        plugins.start_all(std::move(enabled));
        tell();
        co_return Result<>();
    }

    Task<> start(InstalledPlugin plugin) const {
        if (!plugin.problem.empty()) co_return fail(plugin.problem, start_failed);
        auto started = co_await plugins.start(std::move(plugin));
        if (!started) co_return fail(started.error().text, start_failed);
        co_return started;
    }

    // What changes meanwhile is told together, and the newest state last.
    void tell() const {
        if (std::exchange(news->are_due, true)) return;
        program.runtime.spawn([list = *this]() -> Task<> {
            auto turn = co_await list.news->turns.take(list.program.runtime);
            list.news->are_due = false;
            emit_event(list.program.events, "plugins:on-changed", CO_TRY(co_await list.as_json()));
            co_return Result<>();
        });
    }
};

// Whoever switches a plugin on agrees to all that it asks for.
Task<Json> enable(PluginList list, IpcRequest& request) {
    auto entry = CO_TRY(co_await list.find(request));
    if (!entry.plugin.problem.empty()) co_return fail(entry.plugin.problem, start_failed);
    CO_TRY(co_await list.program.runtime.on_pool(
        [data = list.program.data, plugin = entry.plugin]() -> Result<> {
            TRY(agree_to_plugin(data, plugin.manifest));
            return write_plugin_switch(plugin.folder, true);
        }));
    list.tell();
    CO_TRY(co_await list.start(std::move(entry.plugin)));
    co_return co_await list.as_json();
}

Task<Json> disable(PluginList list, IpcRequest& request) {
    auto entry = CO_TRY(co_await list.find(request));
    auto written = co_await list.program.runtime.on_pool([folder = entry.plugin.folder]() -> Result<> {
        std::error_code unknown;
        if (!fs::exists(folder, unknown)) return {};
        return write_plugin_switch(folder, false);
    });
    CO_TRY(written);
    list.tell();
    co_await list.plugins.stop(entry.plugin.manifest.id);
    co_return co_await list.as_json();
}

// With whatever has changed in its folder.
Task<Json> restart(PluginList list, IpcRequest& request) {
    co_await list.plugins.stop(text_or_member(request.payload, "id"));
    auto [installed, new_permissions] = CO_TRY(co_await list.find(request));
    if (!installed.enabled && installed.problem.empty())
        co_return fail("Plugin disabled: " + installed.manifest.id);
    if (!new_permissions) CO_TRY(co_await list.start(std::move(installed)));
    co_return co_await list.as_json();
}

// That of one plugin, else the one in which all of them are.
Task<Json> open_folder(PluginList list, IpcRequest& request) {
    auto folder = list.plugins.folder();
    if (text_or_member(request.payload, "id").empty())
        co_await list.program.runtime.on_pool([folder] {
            std::error_code ignored;
            return fs::create_directories(folder, ignored);
        });
    else
        folder = CO_TRY(co_await list.find(request)).plugin.folder;
    list.program.desktop.open_with_system(folder.string());
    co_return Json();
}

Task<Json> open_ui(PluginList list, IpcRequest& request) {
    auto [installed, new_permissions] = CO_TRY(co_await list.find(request));
    const std::string id = installed.manifest.id;
    if (!installed.enabled) co_return fail("Plugin disabled: " + id);
    if (new_permissions && !list.plugins.find(id)) co_return fail("Plugin not running: " + id);
    CO_TRY(co_await list.start(installed));
    auto plugin = list.plugins.find(id);
    if (!plugin) co_return fail("Plugin not running: " + id);
    if (plugin->can_open) {
        CO_TRY(co_await list.plugins.ask(plugin, "openUi", patience_to_open));
        co_return Json{{"ok", true}};
    }
    auto& ui = plugin->manifest.ui;
    std::string address(trim(ui ? ui->main_window_url.value_or("") : ""));
    if (address.empty()) co_return fail("Plugin has no openable UI: " + id);
    if (auto opened = open_plugin_link(list.plugins, *plugin, address); !opened)
        log_warning("[plugins] blocked mainWindowUrl of " + id);
    co_return Json{{"ok", true}, {"mainWindowUrl", address}};
}

}  // namespace

// Other people's programs within ours, each in a folder below "plugins". Those that are switched on start
// once the main window shows, and end with it.
void add_plugins(Program& program) {
    auto& plugins =
        program.keep<Plugins>(Plugins::Needs{.runtime = program.runtime,
                                             .desktop = program.desktop,
                                             .data_dir = program.data,
                                             .page_file = [read = program.read_asset](std::string_view name) {
                                                 return read("/plugin-pages/" + std::string(name));
                                             }});
    serve_user_calls(plugins);
    serve_news(plugins, program.tabs);
    serve_connection_calls(plugins, program.tabs);
    serve_voice_calls(plugins, program.get<Voice>());
    serve_shortcut_calls(plugins, program.get<Voice>().keys);
    serve_window_calls(plugins, program.windows);

    const PluginList list{program, plugins};
    plugins.changed = [list] { list.tell(); };
    program.router.add("plugins:list", [list](IpcRequest&) { return list.as_json(); });
    program.router.add("plugins:enable", [list](IpcRequest& request) { return enable(list, request); });
    program.router.add("plugins:disable", [list](IpcRequest& request) { return disable(list, request); });
    program.router.add("plugins:restart", [list](IpcRequest& request) { return restart(list, request); });
    program.router.add("plugins:open-folder",
                       [list](IpcRequest& request) { return open_folder(list, request); });
    program.router.add("plugins:open-ui", [list](IpcRequest& request) { return open_ui(list, request); });

    program.windows.follow([list, begun = false](const WindowEvent& event) mutable {
        if (event.window != "main") return;
        if (event.kind == WindowEvent::Kind::page_loaded && !std::exchange(begun, true))
            list.program.runtime.spawn(list.start_enabled());
        if (event.kind == WindowEvent::Kind::destroyed) list.plugins.stop_all();
    });
    program.last_tasks.push_back([&plugins]() -> Task<> {
        plugins.stop_all();
        co_return Result<>();
    });
}

}  // namespace kq
