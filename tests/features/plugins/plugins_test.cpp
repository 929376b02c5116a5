#include "features/plugins/paths.h"
#include "features/plugins/played_plugins.h"
#include "features/plugins/user_calls.h"

namespace kq {
namespace {

TEST_F(PluginsTest, WhatAPluginHasMadeGoesWithIt) {
    std::vector<std::string> ended;
    plugins.serve("connection.list", [&](PluginCall call) -> Task<Json> {
        call.plugin->scope.at_end([&] { ended.push_back("list"); });
        co_return "listed";
    });
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        CO_TRY(co_await plugins.start(install("demo")));  // a second start of the same plugin does nothing
        EXPECT_EQ(desktop.windows.size(), 1);
        EXPECT_FALSE(desktop.windows.begin()->second.visible);
        auto plugin = plugins.find("demo");
        EXPECT_TRUE(plugin->can_open);

        auto& page = *desktop.pages["Plugin demo"];
        co_await page.send({{{"id", 5}, {"op", "connection.list"}}});
        co_await until([&] { return !desktop.heard.empty() && desktop.heard.back()["id"] == 5; });
        plugin->subscriptions = {"talk"};
        plugins.tell("talk", {{"talking", true}});
        plugins.tell("mute", {});
        co_await until([&] { return !desktop.heard.empty() && desktop.heard.back().contains("event"); });
        EXPECT_EQ(desktop.heard.back()["event"], "talk");
        EXPECT_TRUE(ended.empty());

        co_await plugins.stop("demo");
        EXPECT_EQ(desktop.asked.end()[-2], "Plugin demo deactivate");
        EXPECT_EQ(ended.size(), 1);
        EXPECT_TRUE(desktop.windows.empty());
        EXPECT_FALSE(plugins.find("demo"));
        plugin->scope.at_end([&] { ended.push_back("too late"); });
        EXPECT_EQ(ended.size(), 2);
        co_return Result<>();
    });
}

TEST_F(PluginsTest, AFloodOfCallsLeavesTimeForOtherWork) {
    int done = 0;
    plugins.serve("connection.list", [&](PluginCall) -> Task<Json> {
        std::this_thread::sleep_for(milliseconds(2));
        ++done;
        co_return Json();
    });
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        auto calls = Json::array();
        for (int i = 0; i < 150; ++i) calls.push_back({{"id", i}, {"op", "connection.list"}});
        auto begin = runtime.now();
        co_await desktop.pages["Plugin demo"]->send(calls);
        // The largest number of calls that the program has run without a pause. Unlike the duration, this
        // number does not depend on the machine's load.
        int most = 0;
        while (done < 150) {
            int before = done;
            co_await runtime.sleep_for(milliseconds(1));
            most = std::max(most, done - before);
        }
        EXPECT_GT(runtime.now() - begin, seconds(1));
        EXPECT_LT(most, 50);
        co_return Result<>();
    });
}

TEST_F(PluginsTest, SwitchingOffNeverWaitsForAStart) {
    desktop.silent = {"activate"};
    run([&]() -> Task<> {
        Result<> started;
        bool is_over = false;
        runtime.spawn([&]() -> Task<> {
            started = co_await plugins.start(install("demo"));
            is_over = true;
            co_return Result<>();
        });
        co_await until([&] { return !desktop.asked.empty(); });
        auto before = runtime.now();
        co_await plugins.stop("demo");
        EXPECT_LT(runtime.now() - before, seconds(1));
        EXPECT_TRUE(desktop.windows.empty());
        co_await until([&] { return is_over; });
        EXPECT_EQ(started, fail("Plugin not running: demo"));
        EXPECT_EQ(plugins.error_of("demo").text, "");

        desktop.silent.clear();
        CO_TRY(co_await plugins.start(install("demo")));
        co_return Result<>();
    });
}

TEST_F(PluginsTest, TheLastRequestHoldsHoweverLongAPluginTakesToEnd) {
    run([&]() -> Task<> {
        auto demo = install("demo");
        for (bool is_wanted : {true, false}) {
            CO_TRY(co_await plugins.start(demo));
            desktop.asked.clear();
            std::optional<Result<>> started;
            runtime.spawn([&]() -> Task<> {
                co_await until([&] { return !desktop.asked.empty(); });
                // the program is just stopping the plugin, so `start` must wait until the plugin has ended
                started = co_await plugins.start(demo);
                co_return Result<>();
            });
            runtime.spawn([&]() -> Task<> {
                co_await until([&] { return !desktop.asked.empty(); });
                demo.manifest.version = "2";
                write_manifest(demo);
                EXPECT_TRUE(write_plugin_switch(demo.folder, is_wanted));
                co_await plugins.stop("demo");
                co_return Result<>();
            });
            co_await plugins.stop("demo");
            co_await until([&] { return started.has_value(); });
            EXPECT_EQ(bool(*started), is_wanted);
            EXPECT_EQ(plugins.find("demo") != nullptr, is_wanted);
            EXPECT_EQ(plugins.error_of("demo").text, "");
            if (is_wanted) EXPECT_EQ(plugins.find("demo")->manifest.version, "2");
        }

        // The new version requires a permission to which the user has not agreed yet.
        demo.manifest.permissions.push_back("voice.sound");
        write_manifest(demo);
        EXPECT_TRUE(write_plugin_switch(demo.folder, true));
        EXPECT_EQ(co_await plugins.start(demo), fail("Plugin not running: demo"));
        co_return Result<>();
    });
}

TEST_F(PluginsTest, SeveralAreLoadedAtOnceAndActivatedInTheirOrder) {
    run([&]() -> Task<> {
        plugins.start_all({install("a"), install("b"), install("c")});
        co_await until([&] { return desktop.asked.size() == 6; });
        EXPECT_THAT(desktop.asked, testing::ElementsAre("Plugin a activate", "Plugin a has answered",
                                                        "Plugin b activate", "Plugin b has answered",
                                                        "Plugin c activate", "Plugin c has answered"));
        plugins.stop_all();
        EXPECT_TRUE(desktop.windows.empty());
        EXPECT_FALSE(co_await plugins.start(install("a")));
        co_return Result<>();
    });
}

TEST_F(PluginsTest, TheReasonWhyAPluginDoesNotRunIsKept) {
    run([&]() -> Task<> {
        auto missing = install("missing");
        missing.manifest.entry = "../demo/main.js";
        write_manifest(missing);
        const auto reason = make_error("failure.pluginEntry", {{"file", "../demo/main.js"}});
        EXPECT_EQ(co_await plugins.start(missing), std::unexpected(reason));
        EXPECT_EQ(plugins.error_of("missing"), reason);
        EXPECT_TRUE(desktop.windows.empty());

        CO_TRY(co_await plugins.start(install("demo")));
        desktop.pages["Plugin demo"]->socket.break_line();
        co_await until([&] { return !plugins.find("demo"); });
        EXPECT_EQ(plugins.error_of("demo").key, "failure.pluginCrashed");
        EXPECT_TRUE(desktop.windows.empty());
        CO_TRY(co_await plugins.start(install("demo")));
        EXPECT_EQ(plugins.error_of("demo").text, "");
        co_return Result<>();
    });
}

TEST_F(PluginsTest, APluginThatDiesWhileItIsSwitchedOffHasNotFailed) {
    desktop.silent = {"deactivate"};
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        runtime.spawn([&]() -> Task<> {
            co_await until([&] { return desktop.asked.back() == "Plugin demo deactivate"; });
            desktop.pages["Plugin demo"]->socket.break_line();
            co_return Result<>();
        });
        co_await plugins.stop("demo");
        EXPECT_EQ(plugins.error_of("demo").text, "");
        co_return Result<>();
    });
}

TEST_F(PluginsTest, APluginMayReadTheFilesThatTheUserPicks) {
    serve_user_calls(plugins, windows);
    auto song = folder.path / "song.wav";
    EXPECT_TRUE(write_file(song, "la"));
    desktop.chosen_files = {song.string()};
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        auto& page = *desktop.pages["Plugin demo"];
        const Json read{{"path", song.string()}};
        EXPECT_EQ(CO_TRY(co_await page.call_blocking("fs.readFile", read))["code"], "EACCES");
        auto picked =
            CO_TRY(co_await page.call_blocking("dialog.open", {{"properties", {"multiSelections"}}}));
        EXPECT_EQ(picked["value"], Json({{"canceled", false}, {"filePaths", {path_for_plugin(song)}}}));
        for (auto& path : {song.string(), path_for_plugin(song)})
            EXPECT_EQ(CO_TRY(co_await page.call_blocking("fs.readFile", {{"path", path}}))["value"], "bGE=");
        EXPECT_EQ(desktop.file_dialogs.at(0).window, "plugin-host-1");
        EXPECT_EQ(desktop.file_dialogs.at(0).title, "Plugin demo");

        for (auto url : {"file:///etc/passwd", "", "javascript:alert(1)"})
            EXPECT_EQ(CO_TRY(co_await page.call_blocking("shell.open", {{"url", url}}))["ok"], false);
        for (int i = 0; i < 30; ++i)
            CO_TRY(co_await page.call_blocking("shell.open", {{"url", " HTTPS://example.org/"}}));
        EXPECT_EQ(desktop.opened_with_system.size(), 10);
        co_return Result<>();
    });
}

TEST(PluginFileDialog, IsWhatThePluginAsksFor) {
    auto dialog = [](Json arguments, bool save = false) {
        return plugin_file_dialog({{.name = "De\nmo"}, {}}, arguments, save);
    };
    using Kind = FileDialog::Kind;
    EXPECT_EQ(dialog({{"properties", {"openDirectory", "multiSelections"}}}).kind, Kind::several_folders);
    EXPECT_EQ(dialog({{"properties", {"openDirectory", 1}}}).kind, Kind::folder);
    EXPECT_EQ(dialog({{"properties", {"OpenDirectory"}}}).kind, Kind::open);
    EXPECT_EQ(dialog({{"properties", {"openDirectory"}}}, true).kind, Kind::save);
    EXPECT_EQ(dialog({{"title", " Pick\na song "}}).title, "Plugin De mo: Pick a song");
    EXPECT_EQ(
        dialog(parse_json(R"({"filters": [{"name": "A", "extensions": ["png", "*"]}, {"extensions": []}, 1,
                                                 {"name": "B", "extensions": ["wav", 1]}]})")
                   .value())
            .filters,
        std::vector<FileFilter>({{"B", {"wav"}}}));
}

TEST(PluginFileDialog, BeginsWhereThePluginMayRead) {
    TemporaryFolder temporary;
    const auto root = fs::canonical(temporary.path), own = root / "demo", music = root / "music";
    for (auto& folder : {own / "sounds", music / "old", root / "private"}) fs::create_directories(folder);
    fs::create_symlink(root, own / "up");
    const std::tuple<fs::path, fs::path, fs::path> cases[] = {
        // The columns:
        // - the path that the plugin suggests for a file dialog
        // - where a dialog to open a file starts; "" = in the folder that was used last
        // - where a dialog to save a file starts; "" = in the folder that was used last
        {"", "", ""},
        {"a.txt", "", "a.txt"},
        {"sounds", own / "sounds", own / "sounds"},
        {own / "a.txt", own, own / "a.txt"},
        {"sounds\\a.txt", own / "sounds", own / "sounds/a.txt"},
        {"sounds/.profile", own / "sounds", own / "sounds/_profile"},
        {music / "old", music / "old", music / "old"},
        {music / "a.wav", music, music / "a.wav"},
        {root, "", root.filename()},
        {root / "private/key", "", "key"},
        {"up/private", "", "private"},
        {"C:\\music\\a.wav", "", "a.wav"},
    };
    for (auto& [wanted, to_open, to_save] : cases) {
        auto folder =
            plugin_file_dialog({{}, {own, {music}}},
                               {{"defaultPath", wanted.string()}, {"properties", {"openDirectory"}}}, false);
        EXPECT_EQ(folder.start, (to_open.empty() ? own : to_open).string()) << wanted;
        for (bool save : {false, true})
            EXPECT_EQ(
                plugin_file_dialog({{}, {own, {music}}}, {{"defaultPath", wanted.string()}}, save).start,
                (save ? to_save : to_open).string())
                << wanted;
    }
}

}  // namespace
}  // namespace kq
