/*
 * Plays the part of the desktop and the pages around the shell. Window and tray events go in
 * through the callbacks, requests and commands of pages through the door of the windows, and the
 * outcome is read from the recorded window states, dialogs and emitted events. Work runs on a
 * simulated clock, so a test has to let the runtime run after an event before it looks; start,
 * tell and call do that.
 */
#include "features/shell/shell.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/translations.h"
#include "support/test_program.h"

namespace kq {
namespace {

using namespace std::string_literals;
using Kind = WindowEvent::Kind;

struct ShellTest : testing::Test, TestProgram {
    DesktopCallbacks callbacks;
    // Built from callbacks, so it must be declared after it: members are set up in the order in
    // which they stand.
    Shell shell{router, callbacks, windows, "102.0"};

    ShellTest() {
        set_locale("en");
        add_window_requests(router, windows);
    }

    void start(std::vector<std::string> arguments = {}) {
        runtime.spawn(shell.start(std::move(arguments)));
        runtime.run_until_idle();
        tell(Kind::page_loaded);
    }
    void tell(Kind kind, std::string window = "main") {
        callbacks.window_event({kind, std::move(window), ""});
        runtime.run_for(milliseconds(1));
    }
    // Both ways into the program answer through a callback. If it has not come after a
    // millisecond, the caller gets the failure "no answer" and the test goes on with that.
    Result<Json> call(const auto& way, std::string name, Json value, std::string window) {
        Result<Json> answer = fail("no answer");
        way({.channel = name, .payload = value, .window = window},
            [&](Result<Json> given) { answer = std::move(given); });
        runtime.run_for(milliseconds(1));
        return answer;
    }
    Result<Json> ask(std::string channel, Json payload = nullptr, std::string window = "main") {
        return call(windows.door->request, channel, payload, window);
    }
    Result<Json> command(std::string name, Json arguments = nullptr, std::string window = "main") {
        return call(windows.door->command, "plugin:" + name, arguments, window);
    }
    // Takes the emitted events away while counting, so each call sees what came since the last
    // one; other events of that time are lost too. A question carries exactly one argument, null.
    int questions() {
        int count = 0;
        for (auto& event : std::exchange(emitted, {}))
            count += event.channel == "app:on-quit-confirm" && event.args == Json::array({nullptr});
        return count;
    }
    void add_live_tab() {
        add_tab(registry, "tab", "example.org", "me", false)->session.state = "reconnecting";
    }
};

TEST_F(ShellTest, ClosingAsksWhileATabIsLive) {
    start();
    EXPECT_TRUE(desktop.states["main"].visible);
    add_live_tab();
    desktop.states["main"].visible = false;
    tell(Kind::close_requested);
    // The first question is still unanswered, so this second close must not send another. The
    // window was hidden above to show that asking brings it back.
    tell(Kind::close_requested);
    EXPECT_EQ(questions(), 1);
    EXPECT_TRUE(desktop.states["main"].visible);

    EXPECT_EQ(ask("app:confirm-quit", {{"quit", false}, {"tray", true}}), nullptr);
    EXPECT_TRUE(desktop.states["main"].minimized);  // without a tray icon nothing could bring it back
    tell(Kind::close_requested);
    EXPECT_EQ(questions(), 1);

    ask("app:confirm-quit", {{"quit", true}});
    EXPECT_TRUE(desktop.has_quit);
}

TEST_F(ShellTest, ClosingAlwaysWorks) {
    start();
    add_live_tab();
    // The page that was asked has been loaded anew: the next close asks again.
    tell(Kind::close_requested);
    tell(Kind::page_loaded);
    tell(Kind::close_requested);
    EXPECT_EQ(questions(), 2);
    // Nobody is left who could answer.
    tell(Kind::page_died);
    tell(Kind::close_requested);
    runtime.run_for(seconds(1));
    // Even with a live tab the program quits without asking once the page is dead.
    EXPECT_EQ(questions(), 0);
    EXPECT_TRUE(desktop.has_quit);
}

TEST_F(ShellTest, WithoutAPageNobodyIsHeardAndTheDesktopAsks) {
    int closed = 0;
    shell.set_microphone_switch([&] { ++closed; });
    start();
    // It comes back by itself, as after most crashes.
    tell(Kind::page_died);
    // The page is back after two seconds. The ten that follow are as long as the wait used below,
    // so a timer left over from the crash would show.
    runtime.run_for(seconds(2));
    tell(Kind::page_loaded);
    runtime.run_for(seconds(10));
    EXPECT_EQ(closed, 0);
    EXPECT_TRUE(desktop.messages.empty());

    // The button that the fake desktop presses has to be set before its message comes up.
    desktop.chosen_button = "Load again";
    desktop.changes.clear();
    tell(Kind::page_died);
    runtime.run_for(seconds(10));
    EXPECT_EQ(closed, 1);
    ASSERT_EQ(desktop.changes.size(), 1);
    EXPECT_TRUE(desktop.changes[0].second.focus);  // which loads it
    tell(Kind::page_loaded);

    desktop.chosen_button = "Quit";
    tell(Kind::page_died);
    runtime.run_for(seconds(10));
    EXPECT_TRUE(desktop.has_quit);
}

TEST_F(ShellTest, ClosingWithoutALiveTabDoesNotAsk) {
    start();
    // Closing a side window must not end the program; the close of "main" below does.
    tell(Kind::close_requested, "settings");
    EXPECT_FALSE(desktop.has_quit);
    tell(Kind::close_requested);
    EXPECT_EQ(questions(), 0);
    EXPECT_TRUE(desktop.has_quit);
}

TEST_F(ShellTest, SaysFarewellForPagesThatAreGone) {
    std::vector<std::string> gone;
    // The farewell request is sent in the name of the window that went, and that name is kept
    // here.
    router.add("stop", [&](IpcRequest& request) -> Task<Json> {
        gone.push_back(request.window);
        co_return nullptr;
    });
    shell.add_farewell("stop");
    // A window gets a farewell if it has sent a request before. "connect" has done so too, but it
    // merely gains focus and stays out of the list.
    for (auto window : {"connect", "settings", "profiles"}) ask("app:get-version", nullptr, window);
    tell(Kind::destroyed, "url-preview");  // which cannot have begun anything
    tell(Kind::focused, "connect");
    tell(Kind::page_died, "settings");
    tell(Kind::destroyed, "profiles");
    EXPECT_EQ(gone, (std::vector{"settings"s, "profiles"s}));
}

TEST_F(ShellTest, FilesComeFromWhoServesTheirScheme) {
    router.serve("fnm-soundpack", [](FileRequest asked) -> Task<PageFile> {
        if (asked.address.ends_with("/gone.wav")) co_return fail("gone");
        co_return PageFile{asked.address, "audio/wav"};
    });
    auto load = [&](std::string address) {
        std::string content = "no answer";
        windows.door->file(
            {address}, [&](Result<PageFile> file) { content = file ? file->content : file.error().text; });
        runtime.run_until_idle();
        return content;
    };
    EXPECT_EQ(load("fnm-soundpack://mine/hello.wav"), "fnm-soundpack://mine/hello.wav");
    EXPECT_EQ(load("fnm-soundpack://mine/gone.wav"), "gone");
    EXPECT_EQ(load("tkqplugin://mine/page.html"), "no such file");
}

TEST_F(ShellTest, StaysHiddenOnlyWhenATrayIconCanBringItBack) {
    ASSERT_TRUE(write_json_file(folder.path, "autostart.json", {{"startHidden", true}}));
    windows.has_tray_icon = true;
    start({"--autostart"});
    EXPECT_FALSE(desktop.states["main"].visible);
    shell.start_again({});
    runtime.run_until_idle();
    EXPECT_TRUE(desktop.states["main"].visible);

    // The setting and the tray icon remain. A start without --autostart shows the window, and so
    // does one that brings a link to connect to. The window is hidden by hand each time, so a
    // visible one comes from this start.
    for (auto arguments : {std::vector<std::string>{}, {"--autostart", "tkqserver://example.org"}}) {
        desktop.states["main"].visible = false;
        start(arguments);
        EXPECT_TRUE(desktop.states["main"].visible);
    }
}

TEST_F(ShellTest, ConnectLinksGoToTheMainWindowAlone) {
    // The scheme is matched in upper case too. Both links are announced, but the second takes the
    // place of the first as the pending one.
    start({"--autostart", "TKQSERVER://first.example.org?password=secret", "tkqserver://second.example.org"});
    int announced = 0;
    for (auto& event : emitted)
        if (event.channel == "app:on-connect-url") announced += event.window == "main";
    EXPECT_EQ(announced, 2);
    EXPECT_EQ(ask("app:get-pending-connect-url", nullptr, "settings"), nullptr);
    EXPECT_EQ((*ask("app:get-pending-connect-url"))["address"], "second.example.org");
    EXPECT_EQ(ask("app:get-pending-connect-url"), nullptr);
    EXPECT_EQ(command("deep-link|get_current"), Json::array({"tkqserver://second.example.org"}));
    EXPECT_EQ(command("deep-link|get_current", nullptr, "settings"), nullptr);
    EXPECT_EQ(ask("app:consume-startup-auto-connect", nullptr, "settings"), false);
    // True once per start, and the question from "settings" did not spend it.
    EXPECT_EQ(ask("app:consume-startup-auto-connect"), true);
    EXPECT_EQ(ask("app:consume-startup-auto-connect"), false);
}

TEST_F(ShellTest, PageCommandsAreTheOnesInTheTable) {
    start();
    EXPECT_EQ(command("window|set_title", {{"value", "Mine"}}), nullptr);
    EXPECT_EQ(desktop.states["main"].title, "Mine");
    EXPECT_EQ(command("window|is_visible"), true);
    EXPECT_EQ(command("app|version"), "4.3.4");
    // Names must match letter for letter: other capitals, a known family with an unlisted command
    // and an empty command are refused alike.
    for (std::string name :
         {"window|set_always_on_top", "Window|set_title", "window|setTitle", "shell|execute", "app|exit",
          "webview|create_webview", "deep-link|register", "window|"})
        EXPECT_EQ(command(name), fail("Command plugin:" + name + " not allowed by ACL"));

    // All families have their answers.
    for (std::string name :
         {"app|identifier", "event|emit", "dialog|open", "dialog|save", "dialog|message", "shell|open",
          "deep-link|get_current", "window|available_monitors", "window|center", "window|current_monitor",
          "window|get_all_windows", "window|toggle_maximize", "window|start_dragging", "window|theme",
          "window|monitor_from_point", "path|is_absolute", "webview|get_all_webviews", "menu|create_default"})
        EXPECT_TRUE(command(name)) << name;
}

TEST_F(ShellTest, PagesMakeMenusAndPanelIconsOfTheirOwn) {
    start();
    // The answer is a list whose first entry is the rid by which later commands name the menu.
    auto make = [&](Json arguments) { return command("menu|new", std::move(arguments)).value().at(0); };
    Json picture = *command("image|new", {{"rgba", {255, 0, 0, 255}}, {"width", 1}, {"height", 1}});
    EXPECT_EQ(command("image|rgba", {{"rid", picture}}), (Json{255, 0, 0, 255}));
    // 2^32 times 2^32 is 2^64, which wraps to 0 in 64 bits, so a size worked out by plain
    // multiplication would look tiny. The image must be refused.
    EXPECT_FALSE(
        command("image|new", {{"rgba", {255, 0, 0, 255}}, {"width", 1LL << 32}, {"height", 1LL << 32}}));
    Json loud = make({{"kind", "Check"}, {"options", {{"id", "loud"}, {"text", "Loud"}}}});
    Json more = make({{"kind", "Submenu"}, {"options", {{"text", "More"}, {"items", {loud}}}}});
    Json menu = make({{"kind", "Menu"}, {"options", {{"items", {more}}}}});
    // The submenu already sits inside menu. Appending either menu or the submenu itself to it
    // would close a circle, which no walk through the items could finish.
    for (Json inner : {menu, more}) EXPECT_FALSE(command("menu|append", {{"rid", more}, {"items", {inner}}}));
    EXPECT_FALSE(command("menu|text", {{"rid", loud}}, "settings"));

    command("event|listen", {{"event", "menu:chosen"}});
    command("tray|new", {{"options", {{"icon", picture}, {"menu", menu}}}});
    // icon refers to the entry itself and shows later changes, whereas item below is a copy made
    // before the click.
    auto& icon = desktop.page_trays.begin()->second;
    const auto item = icon.value().menu.at(0).submenu.at(0);
    EXPECT_EQ(item.label, "Loud");
    emitted.clear();
    // The desktop reports its own id of the item, and the page gets back the one it chose, "loud".
    // The click also ticks the check item, both for the page and in the menu shown.
    callbacks.tray_event({TrayEvent::Kind::item_chosen, item.id, desktop.page_trays.begin()->first});
    ASSERT_EQ(emitted.size(), 1u);
    EXPECT_EQ(emitted[0].args[0]["payload"]["id"], "loud");
    EXPECT_EQ(command("menu|is_checked", {{"rid", loud}}), true);
    EXPECT_EQ(icon.value().menu.at(0).submenu.at(0).checked, true);

    // The icon and the picture go with the window whose page made them.
    tell(Kind::destroyed, "main");
    EXPECT_FALSE(icon);
    EXPECT_FALSE(command("image|size", {{"rid", picture}}));
}

TEST_F(ShellTest, PagesTalkToEachOtherButNotInTheProgramsName) {
    Json id = *command("event|listen", {{"event", "app:on-quit-confirm"}}, "settings");
    // Even under the name of one of the program's events it travels on page:on-event and reaches
    // the listening window alone, so a page cannot pass it off as the program's quit question.
    command("event|emit", {{"event", "app:on-quit-confirm"}, {"payload", 5}});
    ASSERT_EQ(emitted.size(), 1u);
    EXPECT_EQ(emitted[0].channel, "page:on-event");
    EXPECT_EQ(emitted[0].window, "settings");
    EXPECT_EQ(emitted[0].args[0], (Json{{"id", id}, {"event", "app:on-quit-confirm"}, {"payload", 5}}));
    tell(Kind::destroyed, "settings");
    emitted.clear();
    command("event|emit", {{"event", "app:on-quit-confirm"}});
    EXPECT_TRUE(emitted.empty());
}

TEST_F(ShellTest, OpensOutsideOnlyWhatCannotRun) {
    // The file must exist, otherwise the refusal could just mean that nothing was found.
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

TEST_F(ShellTest, DialogsProposeANameAndTellWhatWasChosen) {
    // Returns the name that the latest save dialog started with. The last part of the path is
    // kept, with either kind of slash; if that is empty or "..", "recording.wav" takes its place.
    // Without a payload nothing is proposed.
    auto proposed = [&](Json payload) {
        ask("app:show-save-dialog", std::move(payload));
        return desktop.file_dialogs.back().start;
    };
    EXPECT_EQ(proposed({{"defaultPath", "/home/me/x.wav"}}), "x.wav");
    EXPECT_EQ(proposed({{"defaultPath", "C:\\me\\y.wav"}}), "y.wav");
    EXPECT_EQ(proposed({{"defaultPath", ""}}), "recording.wav");
    EXPECT_EQ(proposed({{"defaultPath", "/me/.."}}), "recording.wav");
    EXPECT_EQ(proposed(nullptr), "");
    // No files are chosen yet, as in a cancelled dialog: saving gives an empty text, opening gives
    // null, or an empty list when several files were allowed. The text "true" does not count as
    // true.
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

TEST_F(ShellTest, WritesBytesOrLeavesTheFileAlone) {
    auto file = folder.path / "sound.wav";
    // The bytes may come as a list of numbers, as binary JSON or as an object with "__bytes". Text
    // and null are refused and leave the file as it was, whereas an empty list is valid and
    // empties it.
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
    // The length is given because the text starts with a zero byte, where a plain literal would
    // end.
    EXPECT_EQ(read_file(file), std::string("\0A", 2));
    EXPECT_EQ(write(Json::array()), nullptr);
    EXPECT_EQ(read_file(file), "");
    EXPECT_EQ(ask("app:write-binary-file", {{"path", "/nowhere/x"}, {"data", Json::array()}}),
              fail("No such file or directory"));
}

TEST_F(ShellTest, LanguageFollowsThePage) {
    EXPECT_EQ(ask("app:sync-application-language", {{"language", "Deutsch"}}),
              (Json{{"ok", true}, {"language", "de"}}));
    ::setenv("LANG", "en_US.UTF-8", 1);
    EXPECT_EQ(ask("app:get-system-locale"), "en_US.UTF-8");
    EXPECT_EQ((*ask("app:sync-application-language", {{"language", 5}}))["language"], "en");
    EXPECT_EQ(emitted.size(), 2u);
    // Notes in German are recognised by comparing them with those for "de". A region or the longer
    // code is accepted, a bare "d" is not.
    for (auto [language, german] :
         {std::pair{"DE-AT", true}, {"deu", true}, {"d", false}, {"", false}, {"fr", false}})
        EXPECT_EQ(release_notes(language) == release_notes("de"), german) << language;
    EXPECT_TRUE(release_notes("en").starts_with("\uFEFF====="));
}

TEST_F(ShellTest, StartAtLoginIsAnEntryOfTheDesktop) {
    ::setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
    // XDG_CONFIG_HOME points into the test's folder by now, so the real autostart entries of
    // whoever runs the test are left alone.
    const Json off{{"supported", true}, {"enabled", false}, {"startHidden", false}};
    EXPECT_EQ(ask("app:get-autostart"), off);
    // The text "yes" is no boolean, so startHidden stays false.
    EXPECT_EQ(ask("app:set-autostart", {{"enabled", true}, {"startHidden", "yes"}}),
              (Json{{"supported", true}, {"enabled", true}, {"startHidden", false}}));
    auto entry = folder.path / "autostart/com.talvori.kq.desktop";
    EXPECT_TRUE(read_file(entry)->contains(" --autostart\n"));
    EXPECT_EQ(ask("app:set-autostart", {{"startHidden", true}}),
              (Json{{"supported", true}, {"enabled", true}, {"startHidden", true}}));
    ask("app:set-autostart", {{"enabled", false}, {"startHidden", false}});
    EXPECT_EQ(ask("app:get-autostart"), off);
    EXPECT_FALSE(fs::exists(entry));

    // This entry names another copy of the program; switching autostart off removes it all the
    // same.
    ASSERT_TRUE(write_file(entry, "[Desktop Entry]\nExec=\"/another/copy\" --autostart\n"));
    EXPECT_EQ(ask("app:set-autostart", {{"enabled", false}}), off);
    EXPECT_FALSE(fs::exists(entry));
    ::unsetenv("XDG_CONFIG_HOME");
}

TEST_F(ShellTest, AboutTellsWhatItIsMadeOf) {
    Json about = *ask("app:get-about-info");
    EXPECT_EQ(about.size(), 16u);
    EXPECT_EQ(about["version"], "4.3.4");
    EXPECT_EQ(about["webviewVersion"], "102.0");
    EXPECT_TRUE(about["packages"]["libcurl"].is_array());
}

}  // namespace
}  // namespace kq
