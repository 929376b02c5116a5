#include "features/spatial/spatial.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "features/features.h"
#include "features/spatial/plugin_calls.h"
#include "features/voice/voice.h"
#include "support/test_program.h"

namespace kq {
namespace {

struct SpatialTest : testing::Test, TestProgram {
    SpatialTest() {
        add_voice(program);
        add_plugins(program);
        add_spatial(program);
        tab = open_tab("tab");
        for (auto [id, name] : {std::pair(1, "Ann"), {7, "Ada"}, {8, "Bob"}}) add_client(*tab, id, name);
    }
    static void add_client(Tab& tab, int id, const std::string& name) {
        tab.session.clients.merge({{"clid", std::to_string(id)},
                                   {"client_nickname", name},
                                   {"client_unique_identifier", name + "'s id"}});
    }
    static std::shared_ptr<RunningPlugin> make_plugin(const std::string& name) {
        auto plugin = std::make_shared<RunningPlugin>();
        plugin->manifest.name = name;
        return plugin;
    }

    StereoGains heard(std::uint16_t client, const std::string& server = "tab") {
        return *program.get<Voice>().audio_of(server, client).position;
    }
    // Returns the volumes of clients 7 and 8 in the user's left ear, in percent.
    std::vector<int> volumes(const std::string& server = "tab") {
        std::vector<int> all;
        for (std::uint16_t client : {7, 8}) all.push_back(int(std::lround(heard(client, server).left * 100)));
        return all;
    }
    std::string call(const std::shared_ptr<RunningPlugin>& plugin, std::string op, Json arguments = {}) {
        auto done = change_scene(program.get<Spatial>().scene, registry, "voice." + op, {plugin, arguments});
        return done ? "" : done.error().text;
    }
    Json state() { return ask("voice:get-spatial-state").value(); }

    std::shared_ptr<Tab> tab;
    std::shared_ptr<RunningPlugin> game = make_plugin("Game"), other = make_plugin("Other");
};

TEST_F(SpatialTest, WhereTheUserPutsSomebodyIsHeardAndRemembered) {
    Json clients = {{{"clientId", 7}, {"nickname", "Ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}};
    EXPECT_EQ(ask("voice:set-spatial-state", {{"enabled", true}, {"clients", clients}})->at("connection"),
              "tab");
    EXPECT_EQ(events_named("voice:on-spatial-changed").at(0)["clients"], clients);
    EXPECT_EQ(state()["clients"], clients);
    EXPECT_LT(heard(7).left, heard(7).right);
    EXPECT_EQ(heard(8), StereoGains());
    EXPECT_EQ(read_json_file(folder.path, "spatial-3d.json"),
              Json({{"enabled", true}, {"placements", {{{"nickname", "ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}}}}));
}

TEST_F(SpatialTest, APersonDoesNotInheritThePlaceOfAReusedClientId) {
    ask("voice:set-spatial-state",
        {{"enabled", true},
         {"clients", {{{"clientId", 7}, {"nickname", "Ada"}, {"uiX", 5.0}, {"uiZ", 0.0}}}}});
    auto aside = heard(7);
    auto look = [&] {  // simulates the request that pages send when they learn who is in the channel
        Json clients = {{{"clientId", 7}, {"nickname", "Eve"}}, {{"clientId", 8}, {"nickname", "Ada"}}};
        ask("voice:set-spatial-state", {{"seed", true}, {"prune", true}, {"clients", clients}});
    };
    auto elsewhere = open_tab("elsewhere");
    tab->begin_login();
    for (auto each : {elsewhere, tab}) {
        registry.active = each->session.id;
        for (auto [id, name] : {std::pair(7, "Eve"), {8, "Ada"}}) add_client(*each, id, name);
        look();
        EXPECT_EQ(heard(7, each->session.id), StereoGains());
        EXPECT_EQ(heard(8, each->session.id), aside);
    }
}

TEST_F(SpatialTest, WhatCannotBeStoredYetCountsAndIsStoredLater) {
    const auto file = folder.path / "spatial-3d.json";
    fs::create_directory(file);
    ask("voice:set-spatial-state", {{"enabled", true}});
    EXPECT_EQ(state()["enabled"], true);
    fs::remove(file);
    runtime.run_for(minutes(1));
    EXPECT_EQ(read_json_file(folder.path, "spatial-3d.json")["enabled"], true);
}

TEST_F(SpatialTest, APluginLeadsUntilItLeavesOrEnds) {
    auto elsewhere = open_tab("elsewhere");
    registry.active = "tab";
    for (auto [id, name] : {std::pair(7, "Ada"), {8, "Bob"}}) add_client(*elsewhere, id, name);
    auto before = state();
    using Volumes = std::vector<int>;

    EXPECT_EQ(call(game, "setClientPose", {{"clientId", "u-7"}, {"pose", {{"z", 11}}}}), "");
    EXPECT_EQ(volumes(), Volumes({25, 0}));
    EXPECT_EQ(volumes("elsewhere"), Volumes({100, 100}));
    Json pose{{"x", 0.0},
              {"y", 0.0},
              {"z", 11.0},
              {"alive", nullptr},
              {"voiceRange", nullptr},
              {"volumeOverride", nullptr}};
    auto led = ask("voice:set-spatial-state", {{"enabled", false}}).value();
    EXPECT_EQ(led, Json({{"enabled", true},
                         {"source", "plugin"},
                         {"pluginLocked", true},
                         {"connectionId", "tab"},
                         {"plugins", {"Game"}},
                         {"listener", {{"x", 0.0}, {"y", 0.0}, {"z", 0.0}, {"yawDeg", 0.0}}},
                         {"clients", {{{"clientId", 7}, {"pose", pose}}}}}));

    call(game, "setListenerPose", {{"pose", {{"z", 11}}}});
    EXPECT_EQ(volumes(), Volumes({100, 0}));
    call(game, "clearClientPose", {{"clientId", 7}});
    EXPECT_EQ(volumes(), Volumes({0, 0}));
    call(game, "setSpatialEnabled");
    EXPECT_EQ(volumes(), Volumes({100, 100}));
    EXPECT_EQ(state(), before);

    call(game, "setClientPose", {{"clientId", 7}, {"connectionId", "elsewhere"}});
    call(game, "setClientPose", {{"clientId", 8}, {"connectionId", "elsewhere"}, {"pose", {{"z", 11}}}});
    EXPECT_EQ(volumes("elsewhere"), Volumes({21, 100})) << "the user still stands at the same place";
    game->scope.end();
    EXPECT_EQ(volumes("elsewhere"), Volumes({100, 100}));
    EXPECT_EQ(state(), before);
    // The plugin has ended. Calls from it that arrive later must have no effect.
    for (auto late : {"setSpatialEnabled", "setClientPose", "setListenerPose"})
        EXPECT_EQ(call(game, late, {{"clientId", 7}, {"enabled", true}, {"pose", {{"z", 30}}}}), "");
    EXPECT_EQ(volumes(), Volumes({100, 100}));
    EXPECT_EQ(state(), before);
}

TEST_F(SpatialTest, PluginsShareOneScene) {
    using Volumes = std::vector<int>;
    call(game, "setClientPose", {{"clientId", 7}});
    call(other, "setClientPose", {{"clientId", 8}});
    EXPECT_EQ(volumes(), Volumes({100, 100}));
    game->scope.end();
    EXPECT_EQ(volumes(), Volumes({0, 100}));

    game = make_plugin("Game");
    call(game, "setClientPose", {{"clientId", 7}});
    call(other, "resetSpatial");
    EXPECT_EQ(state()["pluginLocked"], true);
    EXPECT_EQ(state()["enabled"], false);
    EXPECT_EQ(volumes(), Volumes({100, 100}));
    call(game, "setSpatialEnabled", {{"enabled", true}});
    EXPECT_EQ(volumes(), Volumes({0, 0}));
}

TEST_F(SpatialTest, APlaceBelongsToAPersonAndTheUserHasTheLastWord) {
    using Volumes = std::vector<int>;
    call(game, "setClientPose", {{"clientId", 7}});
    tab->session.clients.remove(7);
    add_client(*tab, 7, "Eve");
    EXPECT_EQ(volumes(), Volumes({0, 0}));
    EXPECT_EQ(state()["clients"], Json::array());
    ask("voice:set-client-local-audio", {{"clientId", 8}, {"volume", 100}});
    EXPECT_EQ(volumes(), Volumes({0, 100}));
    call(game, "setClientPose", {{"clientId", 8}, {"pose", {{"z", 11}}}});
    EXPECT_EQ(volumes(), Volumes({0, 25}));
}

TEST_F(SpatialTest, RefusesUnknownPeopleAndConnections) {
    EXPECT_EQ(call(game, "setClientPose", {{"clientId", 0}}), "Ungültige Client-ID");
    EXPECT_EQ(call(game, "setClientPose", {{"clientId", 7}, {"connectionId", "x"}}),
              "Verbindung nicht gefunden: x");
    close_tab(registry, "tab");
    EXPECT_EQ(call(game, "setClientPose", {{"clientId", 7}}), "Nicht mit einem Server verbunden");
    EXPECT_EQ(call(game, "clearClientPose", {{"clientId", 7}}), "");
    EXPECT_EQ(state()["pluginLocked"], false);
}

TEST_F(SpatialTest, PagesHearOfMovesTenTimesASecondAndOfTheLast) {
    runtime.run_for(seconds(1));
    emitted.clear();
    for (int i = 1; i <= 600; ++i) {
        call(game, "setListenerPose", {{"pose", {{"x", i}}}});
        runtime.run_for(std::chrono::microseconds(1667));
    }
    runtime.run_for(seconds(1));
    auto events = events_named("voice:on-spatial-changed");
    EXPECT_GE(events.size(), 10u);
    EXPECT_LE(events.size(), 12u);
    EXPECT_EQ(events.back()["listener"]["x"], 600);
}

}  // namespace
}  // namespace kq
