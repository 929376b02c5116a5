#include "features/plugins/manifest.h"

#include "base/data_folder.h"
#include "features/plugins/permissions.h"
#include "support/full_disk.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

const Json demo{
    {"id", "demo"}, {"name", "Demo"}, {"version", "1"}, {"permissions", {"voice.sound"}}, {"entry", "a.js"}};

struct PluginManifestTest : testing::Test {
    TemporaryFolder plugins;
    fs::path folder = plugins.path / "demo";

    fs::path install(const std::string& name, const Json& manifest) {
        EXPECT_TRUE(write_json_file(plugins.path / name, "manifest.json", manifest));
        return plugins.path / name;
    }
    Json with(const char* key, Json value) {
        Json manifest = demo;
        manifest[key] = std::move(value);
        return manifest;
    }
    // Reads this manifest and returns the error; "" = no error.
    std::string error_of(const Json& manifest) {
        auto result = read_plugin_manifest(install("demo", manifest));
        return result ? "" : result.error().text;
    }
};

TEST(PluginId, IsAFileNameOnEverySystem) {
    for (auto id : {"a", "A-1", "my.plugin_2", "com", "lpt", "com10", "console", "my.con", "comx"})
        EXPECT_TRUE(is_valid_plugin_id(id)) << id;
    EXPECT_TRUE(is_valid_plugin_id(std::string(64, 'a')));
    for (auto id :
         {"", "-abc", ".abc", "abc.", "a b", "ä", "a/b", "CON", "con.plugin", "Com7", "lpt0.x", "nul"})
        EXPECT_FALSE(is_valid_plugin_id(id)) << id;
    EXPECT_FALSE(is_valid_plugin_id(std::string(65, 'a')));
}

TEST_F(PluginManifestTest, SaysWhyItIsRefused) {
    EXPECT_EQ(error_of(demo), "");
    EXPECT_EQ(error_of(with("permissions", Json::array())), "");
    EXPECT_EQ(error_of(with("description", nullptr)), "");
    EXPECT_EQ(error_of(with("more", 1)), "");
    EXPECT_THAT(error_of(Json::array({demo})), testing::StartsWith("Ungültige Plugin-ID null (erlaubt"));
    EXPECT_THAT(error_of(with("id", 5)), testing::StartsWith("Ungültige Plugin-ID 5 "));
    EXPECT_THAT(error_of(with("id", "a b")), testing::StartsWith("Ungültige Plugin-ID \"a b\" "));
    for (auto [key, value] : std::initializer_list<std::pair<const char*, Json>>{
             {"name", nullptr}, {"permissions", {"a", 1}}, {"description", 1}, {"ui", "x"}})
        EXPECT_THAT(
            error_of(with(key, value)),
            testing::AllOf(testing::StartsWith("manifest.json nicht lesbar: "), testing::HasSubstr(key)));
    EXPECT_THAT(error_of({{"id", "demo"}, {"name", "x"}, {"version", "1"}}),
                testing::AllOf(testing::HasSubstr("missing field"), testing::HasSubstr("permissions")));
    EXPECT_TRUE(write_file(folder / "manifest.json", "{"));
    EXPECT_THAT(read_plugin_manifest(folder).error().text,
                testing::StartsWith("manifest.json nicht lesbar: "));
    EXPECT_TRUE(write_file(folder / "manifest.json", "\ufeff\ufeff" + json_text(demo)));
    EXPECT_EQ(read_plugin_manifest(folder)->entry, "a.js");
}

TEST_F(PluginManifestTest, TextsOfAManifestAreCutAndCleaned) {
    auto wordy = demo;
    for (auto field : {"name", "version", "description"}) wordy[field] = "\u202e" + std::string(300'000, 'x');
    auto manifest = *read_plugin_manifest(install("demo", wordy));
    EXPECT_EQ(manifest.name, std::string(100, 'x'));
    const std::string written = "Ana’s “Best”? It’s ‘safe’. „";
    auto quoted = *read_plugin_manifest(install("quoted", with("name", written)));
    EXPECT_EQ(quoted.name, "Ana’s Best? It’s safe. ") << "a question about it ends where we end it";
    EXPECT_EQ(quoted.written_name, written) << "the plugin itself gets it as it is";
    EXPECT_EQ(manifest.version.size() + manifest.description->size(), 1100);
    EXPECT_LT(error_of(with("id", wordy["name"])).size(), 3000);
}

TEST_F(PluginManifestTest, TheSwitchAndThePackageFileAreKept) {
    install("demo", demo);
    EXPECT_FALSE(read_plugin_switch(folder));
    EXPECT_TRUE(write_plugin_switch(folder, true));
    EXPECT_EQ(read_file(folder / "state.json"), "{\n  \"enabled\": true\n}");
    for (auto [text, enabled] :
         std::initializer_list<std::pair<const char*, bool>>{{R"({"enabled": "false"})", true},
                                                             {R"({"enabled": 0})", false},
                                                             {R"({"enabled": ""})", false},
                                                             {R"({"enabled": []})", true},
                                                             {R"([true])", false},
                                                             {"\ufeff{\"enabled\": true}", false},
                                                             {R"({)", false}}) {
        EXPECT_TRUE(write_file(folder / "state.json", text));
        EXPECT_EQ(read_plugin_switch(folder), enabled) << text;
    }

    declare_plugin_modules(folder, "demo");
    const std::string package =
        "{\n  \"name\": \"@talvori/plugin-demo\",\n  \"private\": true,\n  \"type\": \"module\"\n}";
    EXPECT_EQ(read_file(folder / "package.json"), package);
    const std::string own = R"({"scripts": {"build": "rollup -c"}})";
    EXPECT_TRUE(write_file(folder / "package.json", own));
    declare_plugin_modules(folder, "demo");
    EXPECT_EQ(read_file(folder / "package.json"), own);
}

TEST_F(PluginManifestTest, OffIsKeptOnAFullDiskAndNotOnOneThatIsGone) {
    install("demo", demo);
    EXPECT_TRUE(write_plugin_switch(folder, true));
    {
        FullDisk disk;
        EXPECT_TRUE(write_plugin_switch(folder, false));
    }
    EXPECT_FALSE(read_plugin_switch(folder));

    EXPECT_TRUE(write_plugin_switch(folder, true));
    guard_data_folder(folder, folder / "manifest.json", [] {});
    fs::rename(folder, plugins.path / "unplugged");
    EXPECT_FALSE(write_plugin_switch(folder, false));
    guard_data_folder({}, {}, {});
}

TEST_F(PluginManifestTest, PluginsAreListedByNameAndOnce) {
    for (auto name : {"beta", "alpha", "Alpha"}) {
        auto manifest = with("id", name);
        manifest["name"] = name;
        install(name, manifest);
    }
    install("again", with("id", "beta"));
    install(".working", with("id", "hidden"));
    install("broken", Json());
    fs::create_directory(plugins.path / "empty");
    std::vector<std::string> ids;
    for (auto& plugin : list_installed_plugins(plugins.path)) ids.push_back(plugin.manifest.id);
    EXPECT_THAT(ids, testing::UnorderedElementsAre("Alpha", "alpha", "beta", "broken"));
    EXPECT_TRUE(list_installed_plugins(plugins.path / "none").empty());
}

TEST_F(PluginManifestTest, TheListSaysWhetherThereIsSomethingToOpen) {
    const struct {
        Json ui;
        bool tells, openable;
    } cases[] = {
        {nullptr, false, false},
        {nullptr, true, true},
        {Json::object(), false, true},
        {{{"openable", nullptr}}, false, true},
        {{{"openable", false}}, false, false},
        {{{"openable", false}}, true, true},
        {{{"openable", false}, {"mainWindowUrl", "  "}}, false, false},
        {{{"openable", false}, {"mainWindowUrl", "x"}}, false, true},
    };
    for (auto& [ui, tells, openable] : cases) {
        InstalledPlugin plugin{*read_plugin_manifest(install("demo", with("ui", ui))), folder, true};
        EXPECT_EQ(plugin_entry_to_json(plugin, true, tells)["canOpenUi"], openable) << ui;
        plugin.enabled = false;
        EXPECT_EQ(plugin_entry_to_json(plugin, true, tells)["canOpenUi"], false);
    }
    InstalledPlugin plugin{*read_plugin_manifest(install("demo", with("ui", {{"openable", true}}))),
                           "/p/demo", true};
    EXPECT_EQ(plugin_entry_to_json(plugin, false, false), Json({{"id", "demo"},
                                                                {"name", "Demo"},
                                                                {"version", "1"},
                                                                {"permissions", {"voice.sound"}},
                                                                {"entry", "a.js"},
                                                                {"ui", {{"openable", true}}},
                                                                {"enabled", true},
                                                                {"path", "/p/demo"},
                                                                {"running", false},
                                                                {"canOpenUi", true}}));
}

TEST(PluginPermissions, EachCallNeedsItsOwn) {
    const std::pair<const char*, std::optional<std::string_view>> cases[] = {
        {"connection.list", "connection.read"},
        {"connection.move", "connection.move"},
        {"voice.setClientMuted", "voice.volume"},
        {"voice.resetSpatial", "voice.spatial"},
        {"voice.stopTransmitSound", "voice.sound"},
        {"log", ""},
        {"fs.", ""},
        {"storage.anything", ""},
        {"host.info", ""},
        {"events.subscribe", ""},
        {"", {}},
        {"Log", {}},
        {"logs", {}},
        {"Connection.list", {}},
        {"connection.kick", {}},
        {"events.other", {}},
        {"voice", {}},
    };
    for (auto& [op, permission] : cases) EXPECT_EQ(permission_for_call(op), permission) << op;
    EXPECT_EQ(permission_for_news("talk"), "events.talk");
    EXPECT_EQ(permission_for_news("Talk"), std::nullopt);
    EXPECT_TRUE(is_known_plugin_permission("events.mute"));
    EXPECT_FALSE(is_known_plugin_permission("voice.Sound"));
}

}  // namespace
}  // namespace kq
