/*
 * Runs a demo plugin on a fake desktop and checks the windows that it opens, moves and closes
 * through window.* calls. The calls go through the plugin's page, the answers come back as error
 * texts, and the effects are read from the desktop's windows, states, events and messages. Window
 * events do not come by themselves: the tests send them with handle_window_event. The later tests
 * cover the limits: windows give way to protected questions of the program, and a plugin that
 * opens too many, or whose windows the user keeps closing, is refused new ones.
 */
#include "features/plugins/window_calls.h"

#include "features/plugins/played_plugins.h"
#include "features/plugins/user_calls.h"
#include "session/registry.h"

namespace kq {
namespace {

// A test has to start the plugin and then set page before it uses call, open or act, since these
// go through that page.
struct PluginWindowTest : PluginsTest {
    std::shared_ptr<FarPage> page;
    // Port 0 lets the system choose a free port. The handler does nothing with a connection, but
    // something must listen here, because open reports an error for an address that refuses
    // connections. The members below are built from this one, so it has to stay above them.
    const TcpListener server = *TcpListener::listen(runtime, "127.0.0.1:0", [](auto) {});
    const std::string port = std::to_string(server.port()), site = "http://localhost:" + port + "/";

    PluginWindowTest() { serve_window_calls(plugins, windows); }

    // Makes a plugin call and returns the text of its error; "" = no error.
    Task<std::string> call(std::string op, Json arguments) {
        // CO_TRY passes on a failure of the call itself. An error that the program puts into its
        // answer is returned as text, so tests can compare it.
        auto answer = CO_TRY(co_await page->call_blocking("window." + op, arguments));
        co_return answer.value("error", "");
    }
    // The number is Json and not int, so that tests can also pass fractions, text and null.
    Task<std::string> open(Json number, std::string url, Json options = {}) {
        return call("open", {{"winId", number}, {"url", url}, {"options", options}});
    }
    Task<std::string> act(int number, std::string action, Json more = Json::object()) {
        // The update comes last, so winId and action win over entries of the same name in more.
        more.update({{"winId", number}, {"action", action}});
        return call("action", more);
    }
    void tell(WindowEvent::Kind kind, const std::string& label) {
        handle_window_event(windows, {.kind = kind, .window = label});
    }
};

TEST_F(PluginWindowTest, ShowsPagesOfThisComputerAndObeys) {
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        // A winId has to be a whole number that is not negative. 0 is valid and is used below.
        for (Json number : {Json(1.5), Json(-1), Json("1"), Json()})
            EXPECT_EQ(CO_TRY(co_await open(number, site)), "winId fehlt");
        // Each address misses in another way, for example by its scheme, by a host that only
        // begins or ends like localhost, or by a user name "localhost" in front of a foreign host.
        for (auto url :
             {"https://localhost:1/", "http://192.168.0.1/", "file:///etc/passwd", "", "http://x.localhost/",
              "http://127.0.0.2/", "http://localhost.example/", "http://localhost@example.org/"})
            EXPECT_THAT(CO_TRY(co_await open(1, url)), testing::StartsWith("Plugin-Fenster: nur lokale"))
                << url;

        // The address is accepted in any case and is brought into the usual form, with a slash
        // before "?a". A width of 0 and a height of -5 are replaced by the default 800 x 600.
        EXPECT_EQ(CO_TRY(co_await open(0, "HTTP://LocalHost:" + port + "?a",
                                       {{"width", 0}, {"height", -5}, {"minWidth", 9}})),
                  "");
        // The label comes from a running number and not from the winId, which is 0 here.
        const std::string label = "plugin-ui-1";
        auto& window = desktop.windows.at(label);
        EXPECT_EQ(window.page, site + "?a");
        EXPECT_EQ(window.title, "demo");
        EXPECT_EQ(window.size, Size({800, 600}));
        EXPECT_EQ(window.minimum_size, Size());
        EXPECT_TRUE(window.visible && window.resizable && !window.world.door);
        // The window may later load other pages of this computer, on any port such as 2, but none
        // from elsewhere.
        EXPECT_TRUE(window.world.may_load("http://[::1]:2/"));
        EXPECT_FALSE(window.world.may_load("http://example.org/"));
        // The same winId takes the existing window to a new address instead of opening a second
        // one. 127.1 is a short form of 127.0.0.1.
        EXPECT_EQ(CO_TRY(co_await open(0, "http://127.1:" + port)), "");
        EXPECT_EQ(desktop.states.at(label).address, "http://127.0.0.1:" + port + "/");
        EXPECT_EQ(CO_TRY(co_await open(0, "http://[::1]:1/")),
                  "ERR_CONNECTION_REFUSED (-102) loading 'http://[::1]:1/'");

        // The height is missing, so the window keeps its 600.
        EXPECT_EQ(CO_TRY(co_await act(0, "setSize", {{"width", 300}})), "");
        EXPECT_EQ(desktop.states.at(label).size, Size({300, 600}));
        CO_TRY(co_await act(0, "hide"));
        EXPECT_FALSE(desktop.states.at(label).visible);
        EXPECT_EQ(CO_TRY(co_await act(0, "fly")), "Unbekannte Fensteraktion: fly");
        // No window has the number 7, so the action is ignored before anybody looks at its name.
        EXPECT_EQ(CO_TRY(co_await act(7, "fly")), "");

        tell(WindowEvent::Kind::page_loaded, label);
        // The main window is none of the plugin's, so this adds no event to the two expected
        // below.
        tell(WindowEvent::Kind::page_loaded, "main");
        CO_TRY(co_await act(0, "close"));
        EXPECT_FALSE(desktop.windows.contains(label));
        // The fake desktop removes the window without reporting it, so the test reports it. Only
        // then does the plugin hear "closed".
        tell(WindowEvent::Kind::destroyed, label);
        co_await until([&] { return desktop.events().size() == 2; });
        EXPECT_THAT(desktop.events(), testing::ElementsAre(R"(__window{"event":"did-finish-load","winId":0})",
                                                           R"(__window{"event":"closed","winId":0})"));
        // After the close the number 0 is free again, but the new window gets a new label.
        EXPECT_EQ(CO_TRY(co_await open(0, site)), "");
        EXPECT_TRUE(desktop.windows.contains("plugin-ui-2"));

        // Follows links as a page in the window would. Links to this computer open further plugin
        // windows, and other links go to the system's browser.
        auto follow = desktop.windows.at("plugin-ui-2").world.open_link;
        for (auto link : {site + "a", site + "b", std::string("https://example.org/")})
            follow("plugin-ui-2", link);
        co_await until([&] { return desktop.windows.contains("plugin-ui-4"); });
        EXPECT_EQ(desktop.windows.at("plugin-ui-3").page, site + "a");
        EXPECT_EQ(desktop.opened_with_system, std::vector<std::string>{"https://example.org/"});
        // Stopping the plugin also closes the windows that were opened by links.
        co_await plugins.stop("demo");
        EXPECT_TRUE(desktop.windows.empty());
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, ScriptsRunOnlyInItsOwnPages) {
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        // Port 0 again asks for a free port. This server belongs to the plugin, while the one in
        // the fixture does not.
        auto own = CO_TRY(co_await page->call_blocking("http.listen", {{"port", 0}}))["value"]["port"];
        for (auto port : {server.port(), own.get<std::uint16_t>()}) {
            CO_TRY(co_await open(1, "http://localhost:" + std::to_string(port) + "/a"));
            // The answer is empty for both pages, so the plugin does not learn from it whether its
            // script ran.
            EXPECT_EQ(CO_TRY(co_await act(1, "eval", {{"code", "a()"}})), "");
            // Leaves time for the script to run before the next round takes the same window to
            // another page.
            co_await runtime.sleep_for(milliseconds(50));
        }
        // Two calls led to one script, since only one of the two pages comes from a server of the
        // plugin.
        EXPECT_THAT(desktop.scripts, testing::ElementsAre(std::pair("plugin-ui-1", "a()")));
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, ItsPagesAskTheUserAndWait) {
    serve_user_calls(plugins, windows);
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        CO_TRY(co_await open(3, site));
        auto address = plugins.find("demo")->questions;
        // Keeps the part from "/ask/" on, to which the winId of the asking window is appended.
        auto path = address.substr(address.find("/ask/"));
        auto ask = [&](std::string place, std::string kind) -> Task<std::string> {
            const Json question{{"kind", kind}, {"message", "Sure?"}, {"text", "Mi"}};
            auto answer = CO_TRY(co_await page->get(place, json_text(question),
                                                    {{"Origin", "http://localhost:1"}, {"Cookie", ""}}));
            // The answer is a whole HTTP response. Its body starts four characters after the
            // beginning of the blank line that ends the headers.
            co_return answer.substr(answer.find("\r\n\r\n") + 4);
        };
        // No button has been chosen yet, which counts as a refusal.
        EXPECT_EQ(CO_TRY(co_await ask(path + "3", "confirm")), R"({"ok":true,"value":false})");
        desktop.chosen_button = "OK";
        EXPECT_EQ(CO_TRY(co_await ask(path + "3", "confirm")), R"({"ok":true,"value":true})");
        // The expected value joins the text "Mi" from the question and the "OK" of the fake
        // desktop.
        EXPECT_EQ(CO_TRY(co_await ask(path + "3", "prompt")), R"({"ok":true,"value":"MiOK"})");
        // The question belongs to the window that asked: winId 3 has the label plugin-ui-1.
        EXPECT_EQ(desktop.messages.back().window, "plugin-ui-1");
        EXPECT_EQ(desktop.messages.back().title, "Plugin demo");
        // There is no window 4, so the page gets null and the user sees no message. The count of
        // three below confirms this.
        EXPECT_EQ(CO_TRY(co_await ask(path + "4", "confirm")), R"({"ok":true,"value":null})");
        EXPECT_EQ(CO_TRY(co_await ask("/ask/x/3", "confirm")), "Not found");
        EXPECT_EQ(desktop.messages.size(), 3);
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, NoneLiesOverAQuestionOfOurs) {
    serve_user_calls(plugins, windows);
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        for (int number : {1, 2}) CO_TRY(co_await open(number, site, {{"alwaysOnTop", true}}));
        auto &first = desktop.states.at("plugin-ui-1"), &second = desktop.states.at("plugin-ui-2");

        // The question stays protected until this scope ends. Setting it is not enough: tell makes
        // the open windows adapt to it.
        Scope asking;
        windows.protected_questions.set(asking, "main");
        windows.questions_changed.tell();
        EXPECT_FALSE(first.always_on_top || second.always_on_top);
        EXPECT_EQ(desktop.changes.back(), std::pair(std::string("main"), WindowChange{.raise = true}));

        first.focused = first.visible = false;
        // These actions are accepted without an error but only remembered. They take effect
        // together once the question is over.
        for (auto action : {"focus", "show", "restore", "maximize"}) CO_TRY(co_await act(1, action));
        // The flag is off already because of the question. The wish still has to be remembered, or
        // the window would return to the front afterwards.
        CO_TRY(co_await act(2, "setAlwaysOnTop", {{"value", false}}));
        // A title cannot cover the question, so it changes at once.
        CO_TRY(co_await act(2, "setTitle", {{"title", "It goes on"}}));
        CO_TRY(co_await open(3, site, {{"alwaysOnTop", true}}));
        auto& third = desktop.states.at("plugin-ui-3");
        EXPECT_FALSE(first.visible || first.focused || first.maximized || third.visible ||
                     third.always_on_top);
        EXPECT_EQ(second.title, "It goes on");
        // This call is answered only after its message has been shown, so it has to run beside the
        // test. Waiting for it here would block the test before asking.end().
        runtime.spawn([&]() -> Task<> {
            CO_TRY(co_await page->call_blocking("dialog.message", {{"message", "Click below"}}));
            co_return Result<>();
        });
        // Makes sure that the change checked next comes from the click and not from an earlier
        // step.
        desktop.changes.clear();
        // the user clicks the window, so it gets the focus and comes to the front
        tell(WindowEvent::Kind::focused, "plugin-ui-2");
        EXPECT_EQ(desktop.changes.back().first, "main");
        second.fullscreen = true;  // the window's page has switched to full screen
        tell(WindowEvent::Kind::resized, "plugin-ui-2");
        EXPECT_FALSE(second.fullscreen);
        // Gives the plugin's message time to appear, so that the empty list below means something.
        co_await runtime.sleep_for(milliseconds(200));
        EXPECT_TRUE(desktop.messages.empty());

        asking.end();
        // The windows catch up at once, without a wait: the first has got all four remembered
        // actions and its place in front again.
        EXPECT_TRUE(first.visible && first.focused && first.maximized && first.always_on_top);
        EXPECT_TRUE(!second.always_on_top && third.visible && third.always_on_top);
        co_await until([&] { return desktop.messages.size() == 1; });
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, NoneTakesTheKeyboardFromAPassword) {
    serve_user_calls(plugins, windows);
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        CO_TRY(co_await open(1, site, {{"alwaysOnTop", true}}));
        auto& first = desktop.states.at("plugin-ui-1");
        first.focused = false;

        Scope typing;
        // This kind of question guards the keyboard and not the view. So alwaysOnTop stays, but
        // whatever could take the focus has to wait.
        windows.protected_questions.set(typing, "");
        windows.questions_changed.tell();
        CO_TRY(co_await act(1, "focus"));
        // The window is created, and open answers as usual, but it stays hidden until the typing
        // is over.
        CO_TRY(co_await open(2, site));
        auto& second = desktop.states.at("plugin-ui-2");
        runtime.spawn([&]() -> Task<> {
            // The two calls run one after the other, so the message can come only after shell.open
            // has been answered.
            CO_TRY(co_await page->call_blocking("shell.open", {{"url", site}}));
            CO_TRY(co_await page->call_blocking("dialog.message", {{"message", "Your password?"}}));
            co_return Result<>();
        });
        bool offers = false;  // becomes true if the page may offer the user a file to download
        runtime.spawn([&]() -> Task<> {
            // Suspends until no question is in the way, which shows in offers.
            co_await desktop.windows.at("plugin-ui-1").world.wait_for_dialog();
            offers = true;
            co_return Result<>();
        });
        co_await runtime.sleep_for(milliseconds(200));
        EXPECT_FALSE(first.focused || second.visible || offers || !desktop.opened_with_system.empty());
        EXPECT_TRUE(first.always_on_top);  // this window still stays in front of all others

        typing.end();
        // Focus and visibility return together with the end of the scope. The message comes from a
        // task, so the test has to wait for it.
        EXPECT_TRUE(first.focused && second.visible);
        co_await until([&] { return desktop.messages.size() == 1; });
        EXPECT_TRUE(offers);
        EXPECT_EQ(desktop.opened_with_system.size(), 1);
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, NoneComesForwardOnceTheUserHasClosedSeveral) {
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        for (int number : {1, 2, 3, 4, 5}) CO_TRY(co_await open(number, site));
        // Reports a window as destroyed. The text says who closed it, and only closes with by_user
        // count towards the ban.
        auto close = [&](const std::string& label, const char* who) {
            handle_window_event(windows,
                                {.kind = WindowEvent::Kind::destroyed, .window = label, .text = who});
        };
        auto& last = desktop.states.at("plugin-ui-5");
        for (auto label : {"plugin-ui-1", "plugin-ui-2"}) close(label, WindowEvent::by_user);
        close("plugin-ui-3", "");  // the plugin closes this window, and not the user
        // Two windows were closed by the user and one by the plugin, which is not yet enough for a
        // ban. The next close by the user is the third.
        EXPECT_EQ(CO_TRY(co_await open(6, site)), "");

        close("plugin-ui-4", WindowEvent::by_user);
        last.visible = last.focused = false;
        EXPECT_EQ(CO_TRY(co_await open(7, site)), "Zu viele Fenster");
        // During the ban these actions answer without an error but have no effect, so a window
        // that is already open cannot push itself forward either.
        for (auto action : {"show", "focus", "maximize"}) EXPECT_EQ(CO_TRY(co_await act(5, action)), "");
        EXPECT_FALSE(last.visible || last.focused || last.maximized);

        auto press_key = [&] { plugins.find("demo")->wanted_until = runtime.now() + seconds(2); };
        press_key();  // after the user has pressed a key, the plugin may open one window
        EXPECT_EQ(CO_TRY(co_await open(7, site)), "");
        // The first window has used up the key press, although its two seconds are not over.
        EXPECT_EQ(CO_TRY(co_await open(8, site)), "Zu viele Fenster");
        // Window 7 was opened after a key press and may take the focus. Window 5 is older and
        // stays back.
        for (int number : {7, 5}) EXPECT_EQ(CO_TRY(co_await act(number, "focus")), "");
        EXPECT_TRUE(desktop.states.at("plugin-ui-7").focused);
        EXPECT_FALSE(last.visible || last.focused);
        press_key();
        // Lets the two seconds pass unused, so the key press no longer permits anything.
        co_await runtime.sleep_for(seconds(2));
        EXPECT_EQ(CO_TRY(co_await open(8, site)), "Zu viele Fenster");

        // The user has closed several windows of the plugin, so the plugin may not open new ones for a
        // minute. This ban ends early if the user opens the plugin again, which the test simulates with
        // `unwanted_until`.
        plugins.find("demo")->unwanted_until = {};
        EXPECT_EQ(CO_TRY(co_await open(8, site)), "");
        co_return Result<>();
    });
}

TEST_F(PluginWindowTest, APluginThatOpensManyWindowsHasToWait) {
    run([&]() -> Task<> {
        CO_TRY(co_await plugins.start(install("demo")));
        page = desktop.pages["Plugin demo"];
        // The start time shows further down that the program slows down a plugin that opens
        // windows in quick succession.
        auto start = runtime.now();
        for (int number = 1; number <= 20; ++number) CO_TRY(co_await open(number, site));
        EXPECT_EQ(CO_TRY(co_await open(21, site)), "Zu viele Fenster");
        EXPECT_GT(runtime.now() - start, seconds(3));

        // Each time the user closes a window of the plugin, the plugin opens another one.
        auto close_one = [&] { tell(WindowEvent::Kind::destroyed, desktop.windows.begin()->first); };
        int opened = 0;
        for (int number = 21; number <= 32; ++number) {
            close_one();
            // The event alone does not remove the window from the fake desktop. Without this line
            // close_one would report the same window again, and it has to run first because it
            // reads the label from here.
            desktop.windows.erase(desktop.windows.begin());
            // An empty error text means that the window was opened, and adds 1.
            opened += CO_TRY(co_await open(number, site)).empty();
        }
        // A place was free for each of the twelve attempts, yet two were refused. So closing
        // windows does not entitle a plugin to any number of new ones.
        EXPECT_EQ(opened, 10);
        co_return Result<>();
    });
}

}  // namespace
}  // namespace kq
