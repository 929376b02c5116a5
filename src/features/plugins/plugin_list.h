#pragma once

#include "features/plugins/manifest.h"
#include "features/plugins/plugins.h"
#include "features/program.h"
#include "ipc/router.h"
#include "runtime/debouncer.h"

namespace kq {

// The `kind` of errors that say why a plugin does not start. The plugin list shows them, so a page need not
// show them a second time.
constexpr const char* start_failed = "plugin-start";
Error failed_start(const Words& reason);

// The installed plugins as pages see them. Copies refer to the same list.
struct PluginList {
    Program& program;
    Plugins& plugins;

    struct Entry {
        InstalledPlugin plugin;
        // permissions that the user has to agree to before the plugin can start
        std::optional<std::vector<std::string>> new_permissions;
        std::string catalog_id;
    };
    Task<std::vector<Entry>> read() const;
    Task<Entry> find(const IpcRequest& request) const;
    Task<Json> as_json() const;
    void tell() const;  // sends the list to the pages

    Task<> start(InstalledPlugin plugin) const;
    Task<> start_enabled() const;

    Debouncer news;
};

void add_plugin_installation(const PluginList& list);

}  // namespace kq
