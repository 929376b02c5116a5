#include "features/windows/windows.h"

#include <gtest/gtest.h>

#include "base/log.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/forum/account_file.h"
#include "features/media/media_state.h"
#include "features/windows/main_window.h"
#include "features/windows/view_preferences.h"
#include "platform/ending_session.h"
#include "support/test_program.h"

namespace kq {
namespace {

using namespace std::string_literals;

using Kind = WindowEvent::Kind;

struct WindowsTest : testing::Test, TestProgram {
    std::vector<std::string> log;

    WindowsTest() {
        set_locale("en");
        set_log_sink([this](const LogRecord& record) { log.emplace_back(record.message); });
        // Normally `add_forum` creates the `AccountFile`, which `add_admin` needs. But `add_forum` also
        // starts a timer that never ends, so `run_until_idle` would never return. So the test creates the
        // `AccountFile` itself.
        program.keep<AccountFile>(runtime, settings, secrets);
        for (Feature* add : {add_lifetime, add_windows, add_pokes, add_server, add_files, add_icons, add_info,
                             add_server_form, add_channels, add_people, add_permissions, add_admin,
                             add_profiles, add_about, add_server_list, add_reports, add_updates})
            add(program);
        runtime.run_until_idle();
    }
    ~WindowsTest() { set_log_sink({}); }

    void run(Task<> task) {
        runtime.spawn(std::move(task));
        runtime.run_until_idle();
    }
    void tell(Kind kind, std::string window, std::string text = "") {
        handle_window_event(windows, {kind, std::move(window), std::move(text)});
        runtime.run_until_idle();
    }
    void destroy(const std::string& window) {
        desktop.close_window(window);
        tell(Kind::destroyed, window);
    }
    // Returns the recorded events with this name, each as [window, arguments], and forgets all recorded
    // events. An empty window name means that all pages get the event.
    std::vector<Json> take_events(const std::string& channel) {
        std::vector<Json> found;
        for (auto& event : std::exchange(emitted, {}))
            if (event.channel == channel) found.push_back(Json::array({event.window, event.args}));
        return found;
    }
    // The user clicks a link in this window, and the link leads to a page that the window may not load.
    void follow(const std::string& window, const std::string& address) {
        desktop.windows.at(window).world.open_link(window, address);
        runtime.run_until_idle();
    }
    const Json ok{{"ok", true}};
};

TEST_F(WindowsTest, EveryWindowOpensAsItsKindSays) {
    const std::vector<std::tuple<std::string, Json, std::string, std::string, std::string>> cases{
        {"app:open-settings-window",
         {{"page", " audio "}},
         "settings",
         "settings?page=microphone",
         "settings.windowTitle"},
        {"app:open-settings-window",
         {{"page", "Audio"}},
         "settings",
         "settings?page=Audio",
         "settings.windowTitle"},
        {"app:open-settings-window", {{"page", 3}}, "settings", "settings", "settings.windowTitle"},
        {"updater:check", nullptr, "updater", "updater", "menu.help.checkUpdates"},
        {"app:open-profiles-window", nullptr, "profiles", "profiles", "profiles.windowTitle"},
        {"app:open-profile-create-window", nullptr, "profile-create", "profile-create",
         "profileCreate.windowTitle"},
        {"app:open-server-list-window", nullptr, "server-list", "server-list", "serverList.windowTitle"},
        {"app:open-connect-window", nullptr, "connect", "connect", "connect.title"},
        {"app:open-channel-tree-window", nullptr, "channel-tree", "channel-tree", "channelTree.title"},
        {"app:open-server-edit-window",
         {{"connectionId", " 7 "}},
         "server-edit",
         "server-edit?connectionId=7",
         "serverEdit.windowTitle"},
        {"app:open-channel-edit-window",
         {{"mode", "create"}},
         "channel-edit",
         "channel-edit?mode=create",
         "channelEdit.createTitle"},
        {"app:open-channel-files-window",
         {{"channelName", "Hall"}},
         "channel-files",
         "channel-files?channelName=Hall",
         "channelFiles.windowTitle"},
        {"app:open-icon-viewer-window",
         {{"select", true}},
         "icon-viewer",
         "icon-viewer?select=1",
         "iconViewer.selectTitle"},
        {"app:open-icon-viewer-window",
         {{"select", "true"}, {"iconId", 123456}},
         "icon-viewer",
         "icon-viewer?iconId=123456",
         "iconViewer.title"},
        {"app:open-permission-editor-window",
         {{"tab", "server"}},
         "permission-editor",
         "permission-editor?tab=server",
         "permissions.windowTitle"},
        {"app:open-permission-group-create-window", nullptr, "permission-group-create",
         "permission-group-create", "permissionGroup.createTitle"},
        {"app:open-permission-group-rename-window", nullptr, "permission-group-rename",
         "permission-group-rename", "permissionGroup.renameTitle"},
        {"app:open-server-group-assignment-window", nullptr, "server-group-assignment",
         "server-group-assignment?isSelf=0", "serverGroups.title"},
        {"app:open-channel-description-window",
         {{"channelId", "5"}},
         "channel-description",
         "channel-description?mode=server&channelId=5&showPreview=1&rev=1",
         "channelDescription.title"},
        {"app:open-dialog-window",
         {{"view", " about "}, {"params", {{"b", 2}, {"a", "x"}, {"c", {1}}}}},
         "dialog-about",
         "dialog/about?a=x&b=2",
         "window.about"},
        {"app:open-poke-received-window", nullptr, "poke-received", "poke-received", "poke.receivedTitle"},
    };
    for (auto& [channel, payload, label, route, title_key] : cases) {
        EXPECT_TRUE(ask(channel, payload)) << channel;
        ASSERT_TRUE(desktop.windows.contains(label)) << channel;
        const WindowOptions& options = desktop.windows[label];
        const WindowKind& kind = *windows.find_kind(label);
        EXPECT_EQ(options.page, "index.html#" + route);
        EXPECT_EQ(options.title, lookup_translation(title_key, {{"channel", "Hall"}}));
        EXPECT_EQ(options.size, kind.size) << label;
        EXPECT_EQ(options.minimum_size, kind.minimum);
        EXPECT_EQ(options.background, kind.background);
        destroy(label);
    }
    EXPECT_EQ(ask("app:open-dialog-window", {{"view", "settings"}}), fail("Unbekanntes Fenster"));
}

TEST_F(WindowsTest, SecondRequestReusesTheWindow) {
    // Two requests for the same window arrive at the same time. They open one window, with the route of the
    // later request.
    for (auto mode : {"server", "complaintForm"})
        runtime.spawn([this, mode]() -> Task<> {
            EXPECT_EQ(
                co_await router.dispatch("app:open-dialog-window",
                                         {{"view", "admin-tool"}, {"params", {{"mode", mode}}}}, "main"),
                ok);
            co_return Result<>();
        });
    runtime.run_until_idle();
    WindowState& state = desktop.states["dialog-admin-tool"];
    EXPECT_EQ(state.route, "dialog/admin-tool?mode=complaintForm");
    EXPECT_EQ(state.title, lookup_translation("adminTools.complaintForm"));
    EXPECT_EQ(state.size, (Size{620, 520}));
    EXPECT_TRUE(state.focused);

    destroy("dialog-admin-tool");
    ask("app:open-dialog-window", {{"view", "admin-tool"}, {"params", {{"mode", "complaintForm"}}}});
    EXPECT_EQ(desktop.states["dialog-admin-tool"].size, (Size{900, 640}));

    // An open window shows another channel. Its title must change, too.
    for (auto name : {"Hall", "Bar"})
        ask("app:open-channel-edit-window", {{"channelId", name}, {"name", name}});
    EXPECT_EQ(desktop.states["channel-edit"].title,
              lookup_translation("channelEdit.editTitle", {{"name", "Bar"}}));
}

TEST_F(WindowsTest, WindowBelongsToItsConnectionUntilItIsGone) {
    registry.active = "active";
    router.add("which", [](IpcRequest& request) -> Task<Json> { co_return request.connection_id; });
    ask("app:open-server-edit-window", {{"connectionId", "tab-1"}});
    EXPECT_EQ(ask("which", nullptr, "server-edit"), "tab-1");
    // A window that was opened from another window belongs to the same server.
    ask("app:open-channel-edit-window", nullptr, "server-edit");
    EXPECT_EQ(ask("which", nullptr, "channel-edit"), "tab-1");
    ask("app:open-permission-editor-window");
    EXPECT_EQ(ask("which", nullptr, "permission-editor"), "active");
    ask("app:open-icon-viewer-window", {{"connectionId", " "}});
    EXPECT_EQ(ask("which", nullptr, "icon-viewer"), "");
    destroy("server-edit");
    EXPECT_EQ(ask("which", nullptr, "server-edit"), "");

    desktop.open_error = "no display";
    EXPECT_EQ(ask("app:open-channel-files-window", {{"connectionId", "tab-1"}}), fail("no display"));
    EXPECT_TRUE(windows.connections.find("channel-files") == windows.connections.end());
    desktop.open_error.clear();
    EXPECT_EQ(ask("app:open-channel-files-window"), ok);
}

TEST_F(WindowsTest, ResizesAroundItsCentreAndNotBelowItsMinimum) {
    ask("app:open-connect-window");
    desktop.states["connect"].position = {100, 100};
    EXPECT_EQ(ask("app:resize-current-window", {{"width", 860.4}, {"height", "900"}}, "connect"), ok);
    EXPECT_EQ(desktop.states["connect"].size, (Size{860, 150}));
    EXPECT_EQ(desktop.states["connect"].position, (Position{0, 100}));
    ask("app:resize-current-window", {{"width", 50}, {"height", 20}}, "connect");
    EXPECT_EQ(desktop.states["connect"].size, (Size{560, 140}));
    const double top = desktop.states["connect"].position.y;
    ask("app:resize-current-window", {{"height", 400}, {"keepsTop", true}}, "connect");
    EXPECT_EQ(desktop.states["connect"].position.y, top);
    EXPECT_EQ(ask("app:resize-current-window", {{"width", 50}}, "gone"), (Json{{"ok", false}}));
}

TEST_F(WindowsTest, MainWindowStaysLargeEnough) {
    run(open_main_window(windows));
    EXPECT_FALSE(desktop.states["main"].visible);
    for (auto [before, after] :
         {std::pair{Size{340, 700}, Size{1280, 700}}, {{1000, 300}, {1000, 540}}, {{750, 600}, {750, 600}}}) {
        desktop.states["main"].size = before;
        ask("app:set-main-window-layout-mode");
        EXPECT_EQ(desktop.states["main"].size, after);
    }
    desktop.states["main"] = {.maximized = true, .size = {340, 300}};
    ask("app:set-main-window-layout-mode");
    EXPECT_EQ(desktop.states["main"].size, (Size{340, 300}));
}

TEST_F(WindowsTest, LanguageChangeRetitlesWhatHasAFixedTitle) {
    ask("app:open-icon-viewer-window", {{"select", true}});
    ask("app:open-channel-files-window", {{"channelName", "Hall"}});
    ask("app:open-settings-window");
    run(open_main_window(windows));
    auto files_title = desktop.states["channel-files"].title;
    set_locale("de");
    retitle_windows(windows);
    runtime.run_until_idle();
    EXPECT_EQ(desktop.states["icon-viewer"].title, lookup_translation("iconViewer.selectTitle"));
    EXPECT_EQ(desktop.states["channel-files"].title, files_title);
    EXPECT_EQ(desktop.states["settings"].title, lookup_translation("settings.windowTitle"));
    EXPECT_EQ(desktop.states["main"].title, "Talvori KQ");
}

TEST_F(WindowsTest, PokesAreListedNewestFirstAndWithoutRepeats) {
    auto poke = [&](std::int64_t time, std::string message, int invoker = 5) {
        ask("app:open-poke-received-window", {{"timestamp", time},
                                              {"message", message},
                                              {"invokerId", std::to_string(invoker)},
                                              {"connectionId", "c7"}});
    };
    poke(1000, "hi");
    poke(2500, "hi");
    poke(2501, "ho");
    poke(5000, "ho");
    Json list = *ask("app:get-poke-received-list");
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[0], (Json{{"connectionId", "c7"},
                             {"invokerId", 5},
                             {"invokerName", "Unbekannt"},
                             {"message", "ho"},
                             {"serverName", "Server"},
                             {"timestamp", 5000}}));
    EXPECT_EQ(take_events("app:on-poke-received-updated").back(),
              Json::array({"poke-received", Json::array({list})}));

    for (int i = 0; i < 60; ++i) poke(INT64_MIN, std::to_string(i));
    list = *ask("app:get-poke-received-list");
    EXPECT_EQ(list.size(), 50u);
    EXPECT_EQ(list[0]["message"], "59");
    poke(9000, std::string(2000, 'x'));
    EXPECT_EQ((*ask("app:get-poke-received-list"))[0]["message"], std::string(1000, 'x') + "…");

    // When the user closes the window for pokes, the program hides it and empties its list.
    EXPECT_TRUE(desktop.states["poke-received"].always_on_top);
    auto place = desktop.states["poke-received"].position;
    auto& screen = desktop.all_screens.front();
    EXPECT_GT(place.x, screen.work_position.x + screen.work_size.width / 2) << "away from questions";
    EXPECT_GT(place.y, screen.work_position.y + screen.work_size.height / 2)
        << "and from the cross of others";
    tell(Kind::close_requested, "poke-received");
    EXPECT_FALSE(desktop.states["poke-received"].visible);
    EXPECT_EQ(ask("app:get-poke-received-list"), Json::array());
    // The window for pokes comes to the front at most every five seconds, and never takes the focus.
    auto is_shown_after = [&](seconds wait) {
        runtime.spawn([&]() -> Task<> {
            co_await router.dispatch("app:open-poke-received-window", {{"message", "again"}}, "main");
            co_return Result<>();
        });
        runtime.run_for(wait);
        return desktop.states["poke-received"].visible;
    };
    EXPECT_TRUE(is_shown_after(seconds(1)));
    handle_window_event(windows, {Kind::close_requested, "poke-received"});
    EXPECT_FALSE(is_shown_after(seconds(3)));
    EXPECT_TRUE(is_shown_after(seconds(2)));
    EXPECT_FALSE(desktop.windows["poke-received"].takes_focus);
    EXPECT_FALSE(desktop.states["poke-received"].focused);

    // If the user goes to the pokes from the main window, the window for pokes gets the focus.
    ask("app:go-to-pokes");
    EXPECT_TRUE(desktop.states["poke-received"].focused);
}

TEST_F(WindowsTest, APokeDoesNotCoverWhereTheUserWrites) {
    run(open_main_window(windows));
    auto& screen = desktop.all_screens.front();
    desktop.states["main"].position = screen.work_position;
    desktop.states["main"].outer_size = screen.work_size;
    for (bool works_there : {true, false}) {
        desktop.states["main"].focused = works_there;
        ask("app:open-poke-received-window", {{"message", "hi"}});
        runtime.run_for(seconds(6));
        auto place = desktop.states["poke-received"].position;
        EXPECT_EQ(place.y < screen.work_size.height / 2, works_there);
        EXPECT_GT(place.y, 40) << "not over the cross of the window";
        tell(Kind::close_requested, "poke-received");
    }
}

TEST_F(WindowsTest, APokeWhoseWindowCannotComeUpIsToldByTheMainPage) {
    ask("app:prewarm-poke-window");
    desktop.states.erase("poke-received");  // simulates a window that cannot be shown
    ask("app:open-poke-received-window", {{"message", "hi"}});
    auto told = take_events("app:on-poke-waits");
    ASSERT_EQ(told.size(), 1u);
    EXPECT_EQ(told[0][0], "main");
    EXPECT_EQ(told[0][1][0]["message"], "hi");

    // The user closes the window for pokes, so they have read the pokes. The main page stops showing them.
    tell(Kind::close_requested, "poke-received");
    EXPECT_EQ(take_events("app:on-poke-received-updated").front(), Json::array({"main", {Json::array()}}));
}

TEST_F(WindowsTest, NoPokeComesUpOnAScreenThatOthersSee) {
    auto& own = open_tab("c7")->of_login<MediaState>().of(Video::screen);
    // The user shares the whole screen (`is_desktop`) or only a window. Others must not see a poke on a
    // shared screen. So the window for pokes must be hidden then, even if it was already open.
    for (bool is_desktop : {true, false, true}) {
        own.running = OwnVideo{.name = "Mine", .is_desktop = is_desktop};
        ask("app:open-poke-received-window", {{"message", "hi"}});
        runtime.run_for(seconds(6));
        EXPECT_EQ(desktop.states["poke-received"].visible, !is_desktop);
        EXPECT_EQ(take_events("app:on-poke-waits").size(), is_desktop ? 1u : 0u);
    }
}

TEST_F(WindowsTest, AMessageIsSeenInTheTaskBarAlsoAfterAPoke) {
    auto flashes_on = [&](const char* name) {
        setenv("XDG_CURRENT_DESKTOP", name, true);
        desktop.changes.clear();
        ask("app:flash-frame");
        auto flashes = [](auto& change) { return change.second.attention; };
        auto found = std::ranges::find_if(desktop.changes, flashes);
        EXPECT_EQ(ask("app:shows-attention"), Json(found != desktop.changes.end())) << name;
        return found == desktop.changes.end() ? "" : found->first;
    };
    ask("app:open-poke-received-window", {{"message", "hi"}});
    EXPECT_EQ(flashes_on("KDE"), "poke-received");
    EXPECT_EQ(flashes_on("GNOME"), "") << "it has no task bar";
    tell(Kind::close_requested, "poke-received");
    EXPECT_EQ(flashes_on("ubuntu:GNOME"), "main");
    EXPECT_EQ(flashes_on("GNOME"), "");
    unsetenv("XDG_CURRENT_DESKTOP");
}

// Two pokes arrive quickly. Each requests the window for pokes as a hidden window. The second request must
// not show it.
TEST_F(WindowsTest, ARepeatedRequestForAHiddenWindowDoesNotShowIt) {
    auto request = window_request(windows, "poke-received");
    request.hidden = true;
    for (int i = 0; i < 2; ++i) run(open_window(windows, request));
    EXPECT_FALSE(desktop.states["poke-received"].visible);
    EXPECT_FALSE(desktop.states["poke-received"].focused);
}

TEST_F(WindowsTest, ChannelTreeComesBackAfterAClosedWindowButNotAfterTheProgramsEnd) {
    run(restore_windows(windows, false));
    EXPECT_FALSE(desktop.windows.contains("channel-tree"));
    EXPECT_EQ(
        (*ask("app:patch-view-preferences", {{"channelTreePoppedOut", true}, {"compact", 1}}))["compact"], 1);
    EXPECT_EQ(take_events("app:on-channel-tree-popout-changed"),
              (std::vector{Json::array({"main", Json::array({{{"open", true}}})})}));
    ask("app:open-channel-tree-window");
    EXPECT_TRUE(take_events("app:on-channel-tree-popout-changed").empty());

    // the window closes because the program ends, and not because the user closes it
    destroy("channel-tree");
    EXPECT_EQ((*ask("app:get-view-preferences"))["channelTreePoppedOut"], true);
    run(restore_windows(windows, false));
    EXPECT_EQ(ask("app:get-channel-tree-popout-state"), (Json{{"open", true}}));

    tell(Kind::close_requested, "channel-tree");
    tell(Kind::destroyed, "channel-tree");
    EXPECT_EQ((*ask("app:get-view-preferences"))["channelTreePoppedOut"], false);
    EXPECT_EQ(take_events("app:on-channel-tree-popout-changed").back()[1], Json::array({{{"open", false}}}));
    // The main window was hidden. The last other window is gone, so the program shows the main window again.
    EXPECT_TRUE(desktop.states["main"].visible);
}

TEST_F(WindowsTest, ChannelTreeWaitsForTheUserAndLeavesThemTheKeyboard) {
    settings.set("view", {{"channelTreePoppedOut", true}});
    run(restore_windows(windows, true));
    tell(Kind::shown, "main");  // the window is visible, but behind other windows
    EXPECT_FALSE(desktop.windows.contains("channel-tree"));
    tell(Kind::focused, "main");
    ASSERT_TRUE(desktop.windows.contains("channel-tree"));
    EXPECT_FALSE(desktop.windows["channel-tree"].takes_focus);
}

TEST_F(WindowsTest, ChannelTreeThatTheEndOfTheSessionClosesComesWithTheNextOne) {
    EndingSession session;
    run(restore_windows(windows, true));
    ask("app:open-channel-tree-window");
    tell(Kind::close_requested, "channel-tree");
    tell(Kind::destroyed, "channel-tree");
    EXPECT_EQ(take_events("app:on-channel-tree-popout-changed").back()[1], Json::array({{{"open", false}}}));
    EXPECT_FALSE(desktop.states["main"].visible);
    EXPECT_EQ((*ask("app:get-view-preferences"))["channelTreePoppedOut"], true);
}

TEST_F(WindowsTest, ViewPreferencesAreChangedOneByOne) {
    settings.set("view", {{"showToolbar", "x"}});
    Json expected = default_view_preferences();
    expected["showToolbar"] = "x";
    EXPECT_EQ(ask("app:get-view-preferences"), expected);
    expected["showStatusBar"] = false;
    EXPECT_EQ(ask("app:patch-view-preferences", {{"showStatusBar", false}}), expected);
    EXPECT_EQ(take_events("app:on-view-preferences-changed"),
              (std::vector{Json::array({"", Json::array({expected})})}));
    EXPECT_EQ(settings.all()["view"], expected);
}

TEST_F(WindowsTest, VideoPopoutsObeyTheMainWindow) {
    run(open_main_window(windows));
    auto open_popout = [&](std::string label) {
        desktop.states[label] = {.visible = true};
        tell(Kind::popout_opened, label);
    };
    auto direct = [&](std::string action, std::string window = "main") {
        return *ask("app:set-channel-video-window-mode", {{"action", action}}, window);
    };
    const Json refused{{"ok", false}, {"maximized", false}, {"fullscreen", false}};
    EXPECT_EQ(direct("maximize"), refused);
    open_popout("channel-video-1");
    open_popout("channel-video-2");
    EXPECT_EQ(desktop.states["channel-video-1"].title, lookup_translation("desktop.channelVideoTitle"));
    EXPECT_EQ(direct("maximize", "settings"), refused);

    EXPECT_EQ(direct("maximize"), (Json{{"ok", true}, {"maximized", true}, {"fullscreen", false}}));
    EXPECT_EQ(direct("enter-fullscreen"), (Json{{"ok", true}, {"maximized", true}, {"fullscreen", true}}));
    EXPECT_EQ(direct("toggle-maximize"), (Json{{"ok", true}, {"maximized", true}, {"fullscreen", false}}));
    EXPECT_TRUE(desktop.states["channel-video-2"].maximized);
    EXPECT_FALSE(desktop.states["channel-video-1"].maximized);

    // The main window can control only one video window, for example maximize it: the newest one without a
    // title of its own. When this window gets a title, the main window no longer controls it, and it gets
    // another size.
    tell(Kind::title_changed, "channel-video-2", " about:blank ");
    tell(Kind::title_changed, "channel-video-2", " Film ");
    EXPECT_EQ(desktop.states["channel-video-2"].title, "Film");
    EXPECT_EQ(desktop.states["channel-video-2"].size, (Size{1180, 700}));
    destroy("channel-video-1");
    EXPECT_TRUE(desktop.states["main"].visible);
    EXPECT_EQ(direct("get"), refused);
}

TEST_F(WindowsTest, DescriptionTravelsToTheOtherPages) {
    EXPECT_EQ(ask("app:get-channel-description-window-state"), nullptr);
    ask("app:open-channel-description-window", {{"mode", "form"},
                                                {"channelId", " 12 "},
                                                {"initialDescription", " a\n"},
                                                {"connectionId", "2"},
                                                {"name", " "}});
    EXPECT_EQ(ask("app:get-channel-description-window-state"), (Json{{"mode", "form"},
                                                                     {"channelId", "12"},
                                                                     {"initialDescription", " a\n"},
                                                                     {"connectionId", "2"},
                                                                     {"showPreview", false}}));

    EXPECT_EQ(ask("app:preview-channel-description", {{"channelId", 5}}), fail("Channel fehlt"));
    EXPECT_EQ(ask("app:preview-channel-description", {{"channelId", "5"}}), ok);
    EXPECT_EQ(take_events("app:on-channel-description-preview")[0][1],
              Json::array({{{"channelId", "5"}, {"description", ""}}}));

    EXPECT_EQ(ask("app:apply-channel-description", {{"description", nullptr}}), fail("Beschreibung fehlt"));
    EXPECT_TRUE(desktop.windows.contains("channel-description"));
    EXPECT_EQ(ask("app:apply-channel-description", {{"description", ""}, {"channelId", ""}, {"source", ""}}),
              ok);
    EXPECT_EQ(take_events("app:on-channel-description-applied")[0][1],
              Json::array({{{"description", ""}, {"channelId", ""}}}));
    EXPECT_FALSE(desktop.windows.contains("channel-description"));
    tell(Kind::destroyed, "channel-description");
    EXPECT_EQ(take_events("app:on-channel-description-preview-cleared")[0][1], Json::array());
    EXPECT_EQ(ask("app:get-channel-description-window-state"), nullptr);
}

TEST_F(WindowsTest, LinksLeadToTheUsersBrowserOrThePreview) {
    run(open_main_window(windows));
    follow("main", "https://example.org/");
    EXPECT_EQ(std::exchange(desktop.opened_with_system, {}),
              std::vector<std::string>{"https://example.org/"});
    EXPECT_FALSE(desktop.windows.contains("url-preview"));

    tell(Kind::link_preview, "main", "HTTPS://Example.org");
    ASSERT_TRUE(desktop.windows.contains("url-preview"));
    const WindowOptions& browser = desktop.windows["url-preview"];
    EXPECT_FALSE(browser.world.door || browser.world.hears);
    EXPECT_EQ(browser.page, "https://example.org/");
    EXPECT_EQ(browser.world.data_folder, folder.path / "url-preview");
    EXPECT_TRUE(browser.world.may_load("https://other.example.org/x"));
    EXPECT_FALSE(browser.world.may_load("http://127.0.0.1:8080/"));
    EXPECT_FALSE(browser.world.may_load("file:///etc/passwd"));

    desktop.changes.clear();
    EXPECT_EQ(ask("app:set-color-scheme", {{"scheme", "light"}}), nullptr);
    ASSERT_EQ(desktop.changes.size(), 1) << "pages of others have colours of their own";
    EXPECT_EQ(desktop.changes[0].first, "main");

    tell(Kind::link_preview, "settings", "https://example.org/#part");
    // The preview window is already open. It loads the link, and no second window opens.
    EXPECT_EQ(desktop.states["url-preview"].address, "https://example.org/");
    follow("url-preview", "https://example.org/next");
    EXPECT_EQ(desktop.states["url-preview"].address, "https://example.org/next");

    tell(Kind::title_changed, "url-preview", " Your bank ");
    EXPECT_EQ(desktop.states["url-preview"].title, "example.org: Your bank");

    log.clear();
    follow("url-preview", "file:///etc/passwd");
    follow("main", "ftp://example.org/secret");
    follow("main", "no link");
    EXPECT_EQ(ask("app:open-url-preview", "http://LOCALHOST./secret"), ok);
    EXPECT_EQ(ask("app:open-url-preview", {{"url", "no link"}}), ok);
    EXPECT_EQ(log, (std::vector<std::string>{
                       "[url-preview] blocked navigation to file: link", "[open-external] blocked ftp: link",
                       "[open-external] blocked invalid link", "[url-preview] blocked http: link",
                       "[url-preview] blocked invalid link"}));
    EXPECT_EQ(desktop.states["url-preview"].address, "https://example.org/next");

    // A link can tell the mail program to do more than the user expects, such as to attach a file. So a
    // dialog asks the user first, and the program removes all parts of the link that the dialog does not
    // show.
    const std::string mail =
        "mailto:a@example.org?attach=/etc/passwd&Subject=Hi%20you&bcc=b@example.org&body=x";
    follow("url-preview", mail);
    ASSERT_EQ(desktop.messages.size(), 1);
    EXPECT_TRUE(desktop.messages[0].text.contains(" a@example.org"));
    EXPECT_TRUE(desktop.opened_with_system.empty());
    desktop.chosen_button = desktop.messages[0].buttons[0];
    follow("url-preview", mail);
    // The program has just asked the user about a link to the mail program. For some seconds it ignores
    // further links of this kind. Otherwise the page could cause one question after the other, and the user
    // could not close the window.
    EXPECT_EQ(desktop.messages.size(), 1);
    runtime.run_for(seconds(10));
    follow("url-preview", mail);
    EXPECT_EQ(desktop.opened_with_system,
              std::vector<std::string>{"mailto:a@example.org?subject=Hi%20you&body=x"});
}

TEST_F(WindowsTest, PageErrorsCannotForgeLogLines) {
    ask("app:log-renderer-error",
        {{"window", "settings"},
         {"kind", "error"},
         {"message", "boom\n[main] fine"},
         {"stack", "at a\r\nat b"}},
        "settings");
    EXPECT_EQ(log,
              (std::vector<std::string>{"[ui] settings (settings) error: boom [main] fine at a | at b"}));
}

TEST_F(WindowsTest, FilesComeFromTheFeatureThatServesTheirScheme) {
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
    EXPECT_EQ(load("kq-picture://mine/page.html"), "no such file");
}

TEST_F(WindowsTest, LanguageFollowsThePage) {
    EXPECT_EQ(ask("app:sync-application-language", {{"language", "Deutsch"}}),
              (Json{{"ok", true}, {"language", "de"}}));
    ::setenv("LANG", "en_US.UTF-8", 1);
    EXPECT_EQ(ask("app:get-system-locale"), "en_US.UTF-8");
    EXPECT_EQ((*ask("app:sync-application-language", {{"language", 5}}))["language"], "en");
    EXPECT_EQ(emitted.size(), 2u);
}

TEST_F(WindowsTest, WhatWorksForAPageEndsWithIt) {
    std::string course;
    auto begin_work = [&] {
        windows.scopes("main").window.at_end([&] { course += "window "; });
        windows.scopes("main").page.at_end([&] { course += "page "; });
    };
    run(open_main_window(windows));
    begin_work();
    tell(Kind::page_died, "main");
    EXPECT_EQ(course, "page ");
    windows.scopes("main").page.at_end([&] { course += "next page "; });
    tell(Kind::page_begun, "main");
    EXPECT_EQ(course, "page next page ");
    windows.scopes("main").page.at_end([&] { course += "last page "; });
    destroy("main");
    EXPECT_EQ(course, "page next page last page window ");
    begin_work();  // the window is already closed, so both `at_end` callbacks run immediately
    EXPECT_EQ(course, "page next page last page window window page ");
    run(open_main_window(windows));
    EXPECT_FALSE(windows.scopes("main").window.has_ended());
}

}  // namespace
}  // namespace kq
