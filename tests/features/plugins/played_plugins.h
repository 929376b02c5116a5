#pragma once

#include "base/text.h"
#include "desktop/fake_desktop.h"
#include "features/plugins/agreements.h"
#include "features/plugins/far_page.h"
#include "features/plugins/plugins.h"
#include "features/windows/windows.h"
#include "session/registry.h"
#include "support/real_time.h"
#include "support/temporary_folder.h"

namespace kq {

// A fake desktop, which simulates the pages in which plugins run. When the program sends a call to a plugin,
// the plugin's page answers with `value`.
struct DesktopWithPages : FakeDesktop {
    explicit DesktopWithPages(Runtime& runtime) : runtime(runtime) {}

    Task<> open_window(WindowOptions options) override {
        CO_TRY(co_await FakeDesktop::open_window(options));
        // Each plugin runs in a hidden page, which has an `origin`. The test simulates only these pages. The
        // windows that plugins open have no `origin`, and stay empty.
        if (options.world.origin.empty()) co_return Result<>();
        auto key = options.page.substr(options.world.origin.size() + 6, 32);
        auto page =
            std::make_shared<FarPage>(runtime, PluginHost::Opened{key, options.world.origin, options.page});
        pages[options.title] = page;
        runtime.spawn(play(page, options.title));
        co_return Result<>();
    }

    Task<> play(std::shared_ptr<FarPage> page, std::string title) {
        CO_TRY(co_await page->load());
        co_await page->send({{{"id", 0}, {"op", "host.ready"}}});
        for (;;) {
            auto item = co_await page->next();
            if (item.is_null()) co_return Result<>();
            if (!item.contains("call")) {
                heard.push_back(item);
                continue;
            }
            auto method = text_at(item, "method");
            asked.push_back(title + " " + method);
            if (silent.contains(method)) continue;
            co_await runtime.sleep_for(milliseconds(20));
            asked.push_back(title + " has answered");
            co_await page->send({{{"id", 1},
                                  {"op", "host.reply"},
                                  {"args", {{"id", item["call"]}, {"ok", true}, {"value", value}}}}});
        }
    }

    std::vector<std::string> events() const {  // events that plugins have received
        std::vector<std::string> texts;
        for (auto& item : heard)
            if (item.contains("event")) texts.push_back(text_at(item, "event") + json_text(item["payload"]));
        return texts;
    }

    Runtime& runtime;
    std::map<std::string, std::shared_ptr<FarPage>> pages;  // pages by the title of their window
    std::vector<std::string> asked;
    std::vector<Json> heard;  // what the program has sent to plugins: events, and answers to their calls
    std::set<std::string> silent;
    Json value = {{"hasOpenUi", true}};
};

struct PluginsTest : RealTimeTest {
    TemporaryFolder folder;
    DesktopWithPages desktop{runtime};
    Plugins plugins{{.runtime = runtime,
                     .desktop = desktop,
                     .data_dir = folder.path,
                     .page_file = [](auto) { return "page"; },
                     .host_runtime = &runtime}};
    Events events;
    Settings settings{runtime, folder.path};
    TabRegistry tabs{runtime, events, settings};
    Router router;
    Windows windows{runtime, desktop, events, tabs, folder.path, router};

    InstalledPlugin install(const std::string& id) {
        auto place = folder.path / "plugins" / id;
        fs::create_directories(place);
        EXPECT_TRUE(write_file(place / "main.js", ""));
        InstalledPlugin plugin{.manifest = {.id = id,
                                            .name = id,
                                            .version = "1",
                                            .permissions = {"connection.read", "events.talk"},
                                            .entry = "main.js"},
                               .folder = place,
                               .enabled = true};
        write_manifest(plugin);
        EXPECT_TRUE(write_plugin_switch(place, true));
        EXPECT_TRUE(agree_to_plugin(folder.path, plugin.manifest));
        return plugin;
    }
    void write_manifest(const InstalledPlugin& plugin) {
        EXPECT_TRUE(write_file(plugin.folder / "manifest.json",
                               json_text(plugin_entry_to_json(plugin, false, false))));
    }
};

}  // namespace kq
