#include <gtest/gtest.h>

#include "features/features.h"
#include "features/lifetime/connect_links.h"
#include "support/test_program.h"

namespace kq {
namespace {

using namespace std::string_literals;

struct PageToolsTest : testing::Test, TestProgram {
    PageToolsTest() {
        program.keep<ConnectLinks>(windows);
        add_page_tools(program);
        desktop.states["main"] = {.visible = true};
        windows.open = {"main", "settings"};
    }
    Result<Json> command(std::string name, Json arguments = nullptr, std::string window = "main") {
        Result<Json> answer = fail("no answer");
        windows.door->command({.channel = "plugin:" + name, .payload = arguments, .window = window},
                              [&](Result<Json> given) { answer = std::move(given); });
        runtime.run_for(milliseconds(1));
        return answer;
    }
    void close(std::string window) {
        handle_window_event(windows, {WindowEvent::Kind::destroyed, std::move(window), ""});
        runtime.run_for(milliseconds(1));
    }
};

TEST_F(PageToolsTest, PageCommandsAreTheOnesInTheTable) {
    EXPECT_EQ(command("window|set_title", {{"value", "Mine"}}), nullptr);
    EXPECT_EQ(desktop.states["main"].title, "Mine");
    EXPECT_EQ(command("window|is_visible"), true);
    EXPECT_EQ(command("app|version"), "4.3.4");
    for (std::string name :
         {"window|set_always_on_top", "Window|set_title", "window|setTitle", "shell|execute", "app|exit",
          "webview|create_webview", "deep-link|register", "window|"})
        EXPECT_EQ(command(name), fail("Command plugin:" + name + " not allowed by ACL"));

    // Pages may call these commands. The list has examples from each group of commands, like "window" and
    // "dialog".
    for (std::string name :
         {"app|identifier", "event|emit", "dialog|open", "dialog|save", "dialog|message", "shell|open",
          "deep-link|get_current", "window|available_monitors", "window|center", "window|current_monitor",
          "window|get_all_windows", "window|toggle_maximize", "window|start_dragging", "window|theme",
          "window|monitor_from_point", "path|is_absolute", "webview|get_all_webviews", "menu|create_default"})
        EXPECT_TRUE(command(name)) << name;
}

TEST_F(PageToolsTest, PagesMakeMenusAndPanelIconsOfTheirOwn) {
    auto make = [&](Json arguments) { return command("menu|new", std::move(arguments)).value().at(0); };
    Json picture = *command("image|new", {{"rgba", {255, 0, 0, 255}}, {"width", 1}, {"height", 1}});
    EXPECT_EQ(command("image|rgba", {{"rid", picture}}), (Json{255, 0, 0, 255}));
    EXPECT_FALSE(
        command("image|new", {{"rgba", {255, 0, 0, 255}}, {"width", 1LL << 32}, {"height", 1LL << 32}}));
    Json loud = make({{"kind", "Check"}, {"options", {{"id", "loud"}, {"text", "Loud"}}}});
    Json more = make({{"kind", "Submenu"}, {"options", {{"text", "More"}, {"items", {loud}}}}});
    Json menu = make({{"kind", "Menu"}, {"options", {{"items", {more}}}}});
    for (Json inner : {menu, more}) EXPECT_FALSE(command("menu|append", {{"rid", more}, {"items", {inner}}}));
    EXPECT_FALSE(command("menu|text", {{"rid", loud}}, "settings"));

    command("event|listen", {{"event", "menu:chosen"}});
    command("tray|new", {{"options", {{"icon", picture}, {"menu", menu}}}});
    auto& icon = desktop.page_trays.begin()->second;
    const auto item = icon.value().menu.at(0).submenu.at(0);
    EXPECT_EQ(item.label, "Loud");
    emitted.clear();
    for (auto& follow : windows.tray_followers)
        follow({TrayEvent::Kind::item_chosen, item.id, desktop.page_trays.begin()->first});
    ASSERT_EQ(emitted.size(), 1u);
    EXPECT_EQ(emitted[0].args[0]["payload"]["id"], "loud");
    EXPECT_EQ(command("menu|is_checked", {{"rid", loud}}), true);
    EXPECT_EQ(icon.value().menu.at(0).submenu.at(0).checked, true);

    close("main");
    EXPECT_FALSE(icon);
    EXPECT_FALSE(command("image|size", {{"rid", picture}}));
}

TEST_F(PageToolsTest, PagesTalkToEachOtherButNotInTheProgramsName) {
    windows.open.insert("settings");
    Json id = *command("event|listen", {{"event", "app:on-quit-confirm"}}, "settings");
    command("event|emit", {{"event", "app:on-quit-confirm"}, {"payload", 5}});
    ASSERT_EQ(emitted.size(), 1u);
    EXPECT_EQ(emitted[0].channel, "page:on-event");
    EXPECT_EQ(emitted[0].window, "settings");
    EXPECT_EQ(emitted[0].args[0], (Json{{"id", id}, {"event", "app:on-quit-confirm"}, {"payload", 5}}));
    close("settings");
    emitted.clear();
    command("event|emit", {{"event", "app:on-quit-confirm"}});
    EXPECT_TRUE(emitted.empty());
}

TEST_F(PageToolsTest, OpensOutsideOnlyWhatCannotRun) {
    ASSERT_TRUE(write_file(folder.path / "program.desktop", "[Desktop Entry]"));
    for (std::string address :
         {(folder.path / "program.desktop").string(), "file:///bin/sh"s, "javascript:1"s, "--help"s, ""s}) {
        ask("app:open-external", address);
        command("shell|open", {{"path", address}});
    }
    EXPECT_TRUE(desktop.opened_with_system.empty());
    for (std::string address : {"https://example.org/"s, "mailto:a@example.org"s, folder.path.string()})
        ask("app:open-external", address);
    EXPECT_EQ(desktop.opened_with_system.size(), 3u);
}

TEST_F(PageToolsTest, ALinkToAServerStaysInTheProgram) {
    ask("app:open-external", "tkqserver://harbour.example?channel=Games");
    EXPECT_TRUE(desktop.opened_with_system.empty());
    EXPECT_EQ(program.get<ConnectLinks>().take("main")->default_channel, "Games");
}

TEST_F(PageToolsTest, DialogsProposeANameAndTellWhatWasChosen) {
    auto proposed = [&](Json payload) {
        ask("app:show-save-dialog", std::move(payload));
        return desktop.file_dialogs.back().start;
    };
    EXPECT_EQ(proposed({{"defaultPath", "/home/me/x.wav"}}), "x.wav");
    EXPECT_EQ(proposed({{"defaultPath", "C:\\me\\y.wav"}}), "y.wav");
    EXPECT_EQ(proposed({{"defaultPath", ""}}), "recording.wav");
    EXPECT_EQ(proposed({{"defaultPath", "/me/.."}}), "recording.wav");
    EXPECT_EQ(proposed({{"defaultPath", "/me/.bash_profile"}}), "_bash_profile");
    EXPECT_EQ(proposed({{"defaultPath", "a\".bash_profile"}}), "a'.bash_profile");
    EXPECT_EQ(proposed(nullptr), "");
    EXPECT_EQ(ask("app:show-save-dialog"), "");
    EXPECT_EQ(ask("app:show-open-dialog", {{"multiSelections", "true"}}), nullptr);
    EXPECT_EQ(ask("app:show-open-dialog", {{"multiSelections", true}}), Json::array());

    desktop.chosen_files = {"/a", "/b"};
    EXPECT_EQ(
        ask("app:show-open-dialog", {{"filters", {{{"name", "Sound"}, {"extensions", {"wav", 3, "ogg"}}}}}}),
        "/a");
    EXPECT_EQ(desktop.file_dialogs.back().filters, (std::vector{FileFilter{"Sound", {"wav", "ogg"}}}));
    EXPECT_EQ(ask("app:show-open-dialog", {{"multiSelections", true}}), (Json{"/a", "/b"}));
}

TEST_F(PageToolsTest, WritesBytesOrLeavesTheFileAlone) {
    auto file = folder.path / "sound.wav";
    auto write = [&](Json data) {
        return ask("app:write-binary-file", {{"path", file.string()}, {"data", std::move(data)}});
    };
    EXPECT_EQ(write({104, 105}), nullptr);
    EXPECT_EQ(read_file(file), "hi");
    EXPECT_EQ(write(Json::binary({'h', 'o'})), nullptr);
    EXPECT_EQ(read_file(file), "ho");
    EXPECT_FALSE(write("text"));
    EXPECT_FALSE(write(nullptr));
    EXPECT_EQ(read_file(file), "ho");
    EXPECT_EQ(write({{"__bytes", {256, -1, 1.5, 65}}}), nullptr);
    EXPECT_EQ(read_file(file), std::string("\0A", 2));
    EXPECT_EQ(write(Json::array()), nullptr);
    EXPECT_EQ(read_file(file), "");
    EXPECT_EQ(ask("app:write-binary-file", {{"path", "/nowhere/x"}, {"data", Json::array()}}),
              fail("No such file or directory"));
}

}  // namespace
}  // namespace kq
