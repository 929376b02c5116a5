/*
 * Sends plugins:* requests to a test program whose plugins are real folders on disk, and checks
 * the list entries, errors and events that come back. The plugins have a manifest but no main.js,
 * so a tried start shows itself by the error about the missing file. Tests change the manifest or
 * the switch between requests and read the list again. The order matters: a plugin switched on
 * before the first plugins:list counts as agreed, one switched on later waits for the user.
 */
#include "features/features.h"
#include "features/plugins/manifest.h"
#include "support/test_program.h"

namespace kq {
namespace {

struct PluginRequestsTest : testing::Test, TestProgram {
    PluginRequestsTest() {
        add_voice(program);
        add_plugins(program);
    }

    // Installs a plugin without its script, so that every start of it fails.
    void install(std::vector<std::string> permissions, const std::string& id = "demo") {
        // A second call with the same id replaces only the manifest, so the switch and an earlier
        // agreement stay. That is how a test turns an installed plugin into a changed one.
        EXPECT_TRUE(write_json_file(folder.path / "plugins" / id, "manifest.json",
                                    {{"id", id},
                                     {"name", id},
                                     {"version", "1"},
                                     {"permissions", permissions},
                                     {"entry", "main.js"}}));
    }
    // Asks anew each time, so it shows the state after the last step. If "other" is installed too,
    // "demo" still comes first.
    Json entry() { return ask("plugins:list")->at(0); }
    std::string error_of(const char* channel, Json payload = "demo") {
        auto answer = ask(channel, payload);
        return answer ? "" : answer.error().text;
    }
};

TEST_F(PluginRequestsTest, WhatIsNewInAManifestNeedsTheUsersAgreement) {
    install({"voice.sound"});
    install({}, "other");
    // Both switches are on before the first plugins:list, so what the manifests require at that
    // moment counts as agreed.
    for (auto id : {"demo", "other"}) EXPECT_TRUE(write_plugin_switch(folder.path / "plugins" / id, true));
    EXPECT_FALSE(ask("plugins:list")->at(1).contains("newPermissions"));
    // An older version of the program has installed the plugin. That version did not ask the user to agree to
    // permissions.
    EXPECT_FALSE(entry().contains("newPermissions"));
    // Spaces around a name do not matter: " voice.sound " is already agreed to, so only
    // connection.move is new.
    install({" voice.sound ", "connection.move"});
    EXPECT_EQ(entry()["newPermissions"], Json({"connection.move"}));

    handle_window_event(windows, {.kind = WindowEvent::Kind::page_loaded, .window = "main"});
    runtime.run_for(seconds(10));
    EXPECT_FALSE(entry().contains("error"));  // no error, since the program has not tried to start the plugin
    EXPECT_EQ(error_of("plugins:open-ui"), "Plugin not running: demo");

    emitted.clear();
    EXPECT_EQ(error_of("plugins:enable"), "Dem Plugin fehlt seine Datei „main.js“");
    EXPECT_EQ(events_named("plugins:on-changed").back()[0]["error"],
              "Dem Plugin fehlt seine Datei „main.js“");
    // Enabling records the agreement and the switch even though the start itself fails.
    EXPECT_FALSE(entry().contains("newPermissions"));
    EXPECT_EQ(entry()["enabled"], true);
}

TEST_F(PluginRequestsTest, BeforeItsFirstStartAllNeedsTheUsersAgreement) {
    // A permission that the program does not know is left out of what the user is asked.
    install({" voice.sound", "No such right, only words"});
    EXPECT_EQ(entry()["newPermissions"], Json({"voice.sound"}));
    EXPECT_EQ(error_of("plugins:enable"), "Dem Plugin fehlt seine Datei „main.js“");
    EXPECT_FALSE(entry().contains("newPermissions"));
    EXPECT_EQ(entry()["error"], "Dem Plugin fehlt seine Datei „main.js“");
    // Disabling clears the error but keeps the agreement.
    EXPECT_FALSE(ask("plugins:disable", "demo")->at(0).contains("error"));
    EXPECT_FALSE(entry().contains("newPermissions"));

    // Without this file the agreement is forgotten. The list then has an empty newPermissions
    // instead of none: the user still has to agree, although there is no permission to name.
    fs::remove(folder.path / "plugin-permissions.json");
    install({});  // this plugin requires no permission to which the user has to agree
    EXPECT_EQ(entry()["newPermissions"], Json::array());
}

TEST_F(PluginRequestsTest, AChangedPluginRestartsOrAsksForNewPermissions) {
    install({});
    EXPECT_EQ(error_of("plugins:restart"), "Plugin disabled: demo");
    EXPECT_EQ(error_of("plugins:enable"), "Dem Plugin fehlt seine Datei „main.js“");
    EXPECT_EQ(error_of("plugins:restart"), "Dem Plugin fehlt seine Datei „main.js“");
    install({"connection.move"});
    // The restart finds a permission without agreement, so it answers with the list instead of
    // trying a start.
    auto list = ask("plugins:restart", "demo");
    EXPECT_EQ(list->at(0)["newPermissions"], Json({"connection.move"}));
    EXPECT_FALSE(list->at(0).contains("error"));

    EXPECT_TRUE(ask("plugins:open-folder", "demo"));
    // Without an id, the folder that holds all plugins opens.
    EXPECT_TRUE(ask("plugins:open-folder", {}));
    EXPECT_THAT(desktop.opened_with_system, testing::ElementsAre((folder.path / "plugins/demo").string(),
                                                                 (folder.path / "plugins").string()));
}

TEST_F(PluginRequestsTest, APluginThatHasSwitchedItselfOnWaitsForTheUser) {
    // This first list must come before the plugin exists. Otherwise the switch below would count
    // as an agreement, as in the first test.
    ask("plugins:list");
    install({});
    EXPECT_TRUE(write_plugin_switch(folder.path / "plugins/demo", true));
    EXPECT_EQ(entry()["newPermissions"], Json::array());
    EXPECT_EQ(error_of("plugins:open-ui"), "Plugin not running: demo");
    handle_window_event(windows, {.kind = WindowEvent::Kind::page_loaded, .window = "main"});
    runtime.run_for(seconds(1));
    EXPECT_FALSE(entry().contains("error"));  // no error, since the program has not tried to start the plugin
}

TEST_F(PluginRequestsTest, SaysWhyAManifestCannotBeRead) {
    install({});
    EXPECT_TRUE(write_file(folder.path / "plugins/demo/manifest.json", "{"));
    auto broken = entry();
    EXPECT_EQ(broken["unreadable"], true);
    EXPECT_THAT(text_at(broken, "error"), testing::StartsWith("manifest.json nicht lesbar: "));
    for (auto channel : {"plugins:enable", "plugins:restart"})
        EXPECT_EQ(error_of(channel), text_at(broken, "error"));
    EXPECT_TRUE(ask("plugins:open-folder", "demo"));

    // While the manifest is unreadable, the folder's name serves as the id, even with a space in
    // it.
    fs::rename(folder.path / "plugins/demo", folder.path / "plugins/My plugin");
    EXPECT_TRUE(ask("plugins:open-folder", "My plugin"));
    EXPECT_EQ(ask("plugins:uninstall", "My plugin"), Json::array());
}

TEST_F(PluginRequestsTest, RefusesWhatIsNotThere) {
    install({});
    // An id that is a number is read as empty text, so the message shows empty quotes.
    EXPECT_THAT(error_of("plugins:enable", {{"id", 5}}), testing::StartsWith("Ungültige Plugin-ID \"\" "));
    EXPECT_EQ(error_of("plugins:enable", "Demo"), "Plugin not found: Demo");
    EXPECT_EQ(error_of("plugins:open-ui", {{"id", "demo"}}), "Plugin disabled: demo");
    EXPECT_EQ(ask("plugins:disable", "demo")->at(0)["enabled"], false);
}

}  // namespace
}  // namespace kq
