#include "features/plugins/plugin_list.h"

#include "features/plugins/agreements.h"
#include "ipc/events.h"

namespace kq {

Task<std::vector<PluginList::Entry>> PluginList::read() const {
    auto entries = CO_TRY(co_await program.runtime.on_pool([folder = plugins.folder(), data = program.data] {
        std::vector<Entry> entries;
        auto installed = list_installed_plugins(folder);
        agree_to_earlier_plugins(data, installed);
        for (auto& plugin : installed) {
            auto wanted =
                plugin.problem.text.empty() ? new_plugin_permissions(data, plugin.manifest) : std::nullopt;
            auto origin = plugin_origin(data, plugin.manifest.id);
            entries.push_back({std::move(plugin), std::move(wanted), std::move(origin)});
        }
        return entries;
    }));
    // A running plugin stays in the list even if its folder has been deleted, so that the user can switch it
    // off.
    for (auto& plugin : plugins.all()) {
        auto entry = std::ranges::find_if(
            entries, [&](auto& each) { return each.plugin.manifest.id == plugin->manifest.id; });
        if (entry == entries.end()) entry = entries.insert(entry, Entry{{.problem = "gone"}, {}, {}});
        if (!entry->plugin.problem.text.empty())
            entry->plugin = {plugin->manifest, plugin->files.folder,
                             plugin->stage != RunningPlugin::Stage::stopping};
    }
    co_return entries;
}

Task<Json> PluginList::as_json() const {
    auto list = Json::array();
    for (auto& [installed, new_permissions, catalog_id] : CO_TRY(co_await read())) {
        auto plugin = plugins.find(installed.manifest.id);
        auto entry = plugin_entry_to_json(installed, plugin != nullptr, plugin && plugin->can_open);
        if (plugin && plugin->stage == RunningPlugin::Stage::starting) entry["starting"] = true;
        if (plugin && !plugin->mistake.empty()) entry["mistake"] = plugin->mistake;
        if (plugin && plugin->wants_number_pad) entry["wantsDigits"] = true;
        if (new_permissions) entry["newPermissions"] = *new_permissions;
        if (!catalog_id.empty()) entry["catalogId"] = catalog_id;
        const bool is_unreadable = !installed.problem.text.empty();
        if (is_unreadable) entry["unreadable"] = true;
        if (Words error = is_unreadable ? installed.problem : plugins.error_of(installed.manifest.id);
            !error.text.empty())
            entry.update({{"error", error.text}, {"errorWords", words_json(error)}});
        list.push_back(std::move(entry));
    }
    co_return list;
}

Task<PluginList::Entry> PluginList::find(const IpcRequest& request) const {
    auto id = text_or_member(request.payload, "id");
    // Search before checking the id: a plugin whose manifest cannot be read has the name of its folder as id,
    // and that name may be no valid id.
    for (auto& entry : CO_TRY(co_await read()))
        if (entry.plugin.manifest.id == id) co_return std::move(entry);
    co_return std::unexpected(is_valid_plugin_id(id) ? make_error("Plugin not found: " + id)
                                                     : invalid_plugin_id(id));
}

Task<> PluginList::start_enabled() const {
    std::vector<InstalledPlugin> enabled;
    for (auto& entry : CO_TRY(co_await read()))
        if (entry.plugin.enabled && !entry.new_permissions) enabled.push_back(std::move(entry.plugin));
    plugins.start_all(std::move(enabled));
    tell();
    co_return Result<>();
}

Error failed_start(const Words& reason) {
    return {.text = reason.text, .kind = start_failed, .key = reason.key, .values = reason.values};
}

Task<> PluginList::start(InstalledPlugin plugin) const {
    if (!plugin.problem.text.empty()) co_return std::unexpected(failed_start(plugin.problem));
    auto started = co_await plugins.start(std::move(plugin));
    if (!started) co_return std::unexpected(failed_start(started.error()));
    co_return started;
}

void PluginList::tell() const {
    news.act(program.runtime, [list = *this]() -> Task<> {
        emit_event(list.program.events, "plugins:on-changed", CO_TRY(co_await list.as_json()));
        co_return Result<>();
    });
}

}  // namespace kq
