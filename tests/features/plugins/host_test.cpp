#include "features/plugins/host.h"

#include "features/plugins/far_page.h"
#include "support/real_time.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// The host is declared as the last member, so it is destroyed first. Its callbacks hold `this` and
// write to `done` and `lost`, which must still exist while it shuts down.
struct PluginHostTest : RealTimeTest {
    TemporaryFolder folder;
    // `done`: the names of the plugin calls that have reached the program. `lost`: the keys of the plugin
    // pages that have lost their connection.
    std::vector<std::string> done, lost;
    std::optional<PluginHost> host;

    PluginHostTest() {
        host.emplace(runtime,
                     PluginHost::Program{
                         .call = [this](std::string key, std::string op, Json arguments) -> Task<Json> {
                             // Recorded before the outcome is decided, so a call that the program
                             // answers with an error counts as well.
                             done.push_back(op);
                             if (op == "connection.move") co_return fail("Kein Platz");
                             // Returns the length of the key, not the key itself, so a test can
                             // expect a fixed text although the key differs for each opened
                             // plugin.
                             co_return Json{{"key", key.size()}, {"was", arguments}};
                         },
                         .lost = [this](std::string key) { lost.push_back(key); },
                         .page_file = [](std::string_view name) -> std::optional<std::string> {
                             // The page is a template: the host puts the plugin's name in place of
                             // {{TITLE}}. A name that is not listed here yields no file, which the
                             // page sees as a 404.
                             if (name == "index.html") return "<title>{{TITLE}}</title>";
                             if (name == "shim/fs.js") return "fs";
                             return {};
                         },
                         .version = "4.3.4"});
        // The space in the name makes the page ask for it as "main%20file.JS", so the file is
        // found only if the path is decoded first.
        EXPECT_TRUE(write_file(folder.path / "main file.JS", "export {}"));
        EXPECT_TRUE(write_file(folder.path / "manifest.json", "{}"));
    }

    PluginHost::Opened open(std::vector<std::string> permissions = {}) {
        // The name contains characters with a meaning in HTML, to show that they are escaped in
        // the title. The entry uses a backslash, which `host.info` must report as
        // "./plugin/dist/main.js".
        return *host->open({.manifest = {.id = "demo",
                                         .name = "A & <B>",
                                         .version = "1",
                                         .permissions = std::move(permissions),
                                         .entry = "dist\\main.js"},
                            .files = {folder.path, {}}});
    }
};

TEST_F(PluginHostTest, OnlyItsOwnWindowFindsAPage) {
    run([&]() -> Task<> {
        FarPage page(runtime, open());
        // The page itself has not been requested yet, so even a file that exists is refused. The
        // same request succeeds further down, once index.html has been sent.
        EXPECT_THAT(CO_TRY(co_await page.get("shim/fs.js")), StartsWith("HTTP/1.1 404"));
        EXPECT_THAT(CO_TRY(co_await page.get("index.html?a=1")),
                    HasSubstr("<title>A &amp; &lt;B&gt;</title>"));
        // The plugin's page can be loaded only once, so the program refuses a second request.
        EXPECT_THAT(CO_TRY(co_await page.get("index.html")), StartsWith("HTTP/1.1 404"));
        auto script = CO_TRY(co_await page.get("shim/fs.js"));
        EXPECT_THAT(script, StartsWith("HTTP/1.1 200"));
        EXPECT_THAT(script, HasSubstr("content-type: text/javascript; charset=utf-8\r\n"));
        EXPECT_THAT(CO_TRY(co_await page.get("plugin/main%20file.JS")), HasSubstr("\r\n\r\nexport {}"));

        // The paths cover a different letter case, empty and unknown names, ways out of the
        // plugin's folder (encoded, with a backslash, with a double slash), and addresses with a
        // missing or wrong key. All get the same 404, so the answer does not tell which rule
        // refused them.
        for (auto path :
             {"shim/FS.js", "plugin/", "plugin/none", "plugin/..%2f..%2fetc/passwd", "plugin/..\\x",
              "plugin//etc/passwd", "rpc/", "", "/", "/host/", "/host//rpc", "/host/demo/rpc"})
            EXPECT_THAT(CO_TRY(co_await page.get(path)), StartsWith("HTTP/1.1 404")) << path;
        // One wrong header is enough for a refusal. The host with "x" in front ends in the right
        // name, so it would pass a comparison that looked at the end alone.
        const std::pair<std::string, std::string> others[] = {{"Cookie", "pass=1"},
                                                              {"Host", "127.0.0.1"},
                                                              {"Host", "x" + page.host},
                                                              {"Origin", "http://evil.example"},
                                                              {"Origin", "null"}};
        for (auto& [header, value] : others)
            EXPECT_THAT(CO_TRY(co_await page.get("rpc", "{}", {{header, value}})), StartsWith("HTTP/1.1 404"))
                << value;

        // Cuts the key out of the page's folder: "/host/" takes 6 characters, and the key is the
        // 32 after it.
        host->close(page.folder.substr(6, 32));
        // fails, since `close` has ended the server that sends the page its files
        EXPECT_FALSE(co_await page.get("shim/fs.js"));
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, EveryCallPassesTheGate) {
    run([&]() -> Task<> {
        // The spaces around the first permission must not matter: `connection.list` below is
        // allowed because of it.
        FarPage page(runtime, open({" connection.read ", "connection.move"}));
        CO_TRY(co_await page.load());
        // Each outcome is a part of the answer's JSON text, whose members are in alphabetical
        // order, so "id" stands between "error" and "ok". The two oversized calls differ in kind:
        // one long text, and many small values. A known function without permission gets another
        // message than an unknown one, and the file, storage and host calls work without any
        // permission being listed.
        const struct {
            const char* op;
            Json arguments;
            const char* outcome;
        } cases[] = {
            {"connection.list", 1, R"("ok":true,"value":{"key":32,"was":1}})"},
            {"connection.move", {}, R"("error":"Kein Platz","id":7,"ok":false})"},
            {"connection.list", std::string(100'000, 'x'), "Zu viel auf einmal: connection.list"},
            {"connection.list", std::vector<int>(100'000), "Zu viel auf einmal: connection.list"},
            {"connection.nickname", {}, "Plugin demo missing permission: connection.nickname"},
            {"connection.kick", {}, "Unbekannte Plugin-Funktion: connection.kick"},
            {"host.fly", {}, "Unbekannte Plugin-Funktion: host.fly"},
            {"", {}, R"(Unbekannte Plugin-Funktion: ")"},
            {"events.subscribe", {{"kind", "talk"}}, "Plugin demo missing permission: events.talk"},
            {"events.subscribe", {{"kind", "Talk"}}, "Unbekanntes Plugin-Ereignis: Talk"},
            {"fs.readFile", {{"path", "x"}}, R"("code":"ENOENT")"},
            {"storage.get", {{"key", "x"}}, R"("value":{"found":false})"},
            {"host.info", {}, R"("entryUrl":"./plugin/dist/main.js")"},
            {"host.info", {}, R"("pluginPath":"\\tmp\\)"},
        };
        for (auto& [op, arguments, outcome] : cases) {
            // `send` takes an array of calls, hence the outer braces. The 7 is an arbitrary number
            // that the answer has to repeat.
            co_await page.send({{{"id", 7}, {"op", op}, {"args", arguments}}});
            EXPECT_THAT(json_text(co_await page.next()), HasSubstr(outcome)) << op;
            auto blocking = CO_TRY(co_await page.call_blocking(op, arguments));
            // A blocking answer carries no number of its own. Adding it gives both ways the same
            // text, so one expected outcome fits both.
            blocking["id"] = 7;
            EXPECT_THAT(json_text(blocking), HasSubstr(outcome)) << op;
        }
        // Two cases reach the program, `connection.list` with 1 and `connection.move`, and each is
        // made in both ways: 2 * 2 = 4. The host has refused or answered the others itself.
        EXPECT_EQ(done.size(), 4);
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, APageThatWaitsForAnAnswerGetsItTheQuickWayOrLater) {
    EXPECT_TRUE(write_file(folder.path / "large", std::string(100'000, 'x')));
    run([&]() -> Task<> {
        auto opened = open();
        FarPage page(runtime, opened);
        CO_TRY(co_await page.load());
        // A call is handed over with its text, which returns an empty string at once. Asking again
        // with an empty text returns an empty string until there is an answer. The word "later"
        // means that the answer has to be fetched with a request to "rpc".
        auto ask = [&](Json call) -> Task<std::string> {
            EXPECT_EQ(opened.ask_at_once(json_text(call)), "");
            // The pause in the loop is needed: `ask_at_once` does not suspend, so without it the
            // runtime could not get on with the call that the loop waits for.
            std::string answer;
            while ((answer = opened.ask_at_once("")).empty()) co_await runtime.sleep_for(milliseconds(1));
            if (answer == "later") answer += CO_TRY(co_await page.get("rpc"));
            co_return answer;
        };
        EXPECT_THAT(CO_TRY(co_await ask({{"op", "fs.exists"}, {"args", {{"path", "large"}}}})),
                    HasSubstr(R"({"ok":true,"value":true})"));
        // The file's 100,000 bytes are too many for the quick way. "eHh4" is "xxx" in base64, so
        // its repetition shows that the content has arrived.
        EXPECT_THAT(CO_TRY(co_await ask({{"op", "fs.readFile"}, {"args", {{"path", "large"}}}})),
                    testing::AllOf(StartsWith("later"), HasSubstr("eHh4eHh4")));
        // For a plugin that has ended, even a new call is answered with "later" instead of being
        // accepted with an empty string.
        host->close(opened.key);
        EXPECT_EQ(opened.ask_at_once("{}"), "later");
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, ThePageIsAskedAndItsEndIsNoticed) {
    run([&]() -> Task<> {
        auto opened = open();
        auto other = open();
        // The second page is there to show that the host keeps the answers and the ends of two
        // plugins apart.
        FarPage page(runtime, opened), second(runtime, other);
        // The page has not reported `host.ready` yet, so this wait must end at its deadline.
        EXPECT_FALSE(co_await host->wait_until_ready(opened.key, runtime.now() + milliseconds(20)));
        CO_TRY(co_await page.load());
        CO_TRY(co_await second.load());
        co_await page.send({{{"id", 1}, {"op", "host.ready"}}});
        EXPECT_TRUE(co_await host->wait_until_ready(opened.key, runtime.now() + seconds(5)));
        // Takes the answer to `host.ready` off the queue, so that the next message read is the
        // first call to the page.
        co_await page.next();

        std::map<std::string, Result<Json>> answers;
        // Each question runs as a task of its own, since it ends only with an answer or a timeout.
        // `method` and `patience` are copied because the task outlives this call, while `answers`
        // and `opened` belong to the enclosing coroutine.
        auto ask = [&](const char* method, Clock::duration patience) {
            runtime.spawn([&, method, patience]() -> Task<> {
                answers[method] = co_await host->ask(opened.key, method, Json::object(), patience);
                co_return Result<>();
            });
        };
        // The calls are numbered in this order, from 0 to 2. The second one gets just 50
        // milliseconds, so it times out while the test leaves it unanswered.
        ask("activate", seconds(5));
        ask("openUi", milliseconds(50));
        ask("deactivate", seconds(5));
        EXPECT_EQ(co_await page.next(),
                  Json({{"call", 0}, {"method", "activate"}, {"args", Json::object()}}));
        co_await page.next();
        co_await page.next();
        // Two numbers are in play: the inner "id" names the call that is being answered, while the
        // outer 9 belongs to the page's own `host.reply` call.
        auto reply = [](int number, Json members) {
            members["id"] = number;
            return Json{{{"id", 9}, {"op", "host.reply"}, {"args", members}}};
        };
        // The other plugin answers call 0, which is not its own. Waiting for the host's response
        // makes sure that this reply has been handled before the right one is sent.
        co_await second.send(reply(0, {{"ok", true}, {"value", "not mine"}}));
        co_await second.next();
        co_await page.send(reply(0, {{"ok", true}, {"value", {{"hasOpenUi", true}}}}));
        co_await page.next();
        // The two are "activate", which has its answer, and "openUi", which has timed out.
        co_await until([&] { return answers.size() == 2; });
        // this answer comes too late: the call has already timed out
        co_await page.send(reply(1, {{"ok", true}}));
        // invalid, since "ok" is not a boolean
        co_await page.send(reply(2, {{"ok", "true"}, {"error", " "}}));
        co_await page.next();
        co_await page.next();
        co_await until([&] { return answers.size() == 3; });
        EXPECT_EQ(answers["activate"], Json({{"hasOpenUi", true}}));
        EXPECT_EQ(answers["openUi"].error().text, "„A & <B>“ antwortet nicht");
        // The error text that the page sent was blank, so the caller gets a general one.
        EXPECT_EQ(answers["deactivate"].error().text, "Plugin-Fehler");

        // The page has not subscribed to anything, so `tell` itself delivers the event without
        // checking. The message has no call number, since no answer is expected.
        host->tell(opened.key, "talk", {{"clientId", 7}});
        EXPECT_EQ(co_await page.next(), Json({{"event", "talk"}, {"payload", {{"clientId", 7}}}}));

        co_await second.socket.close();
        co_await until([&] { return !lost.empty(); });
        EXPECT_THAT(lost, testing::ElementsAre(other.key));
        // Ending a plugin from the program's side is not reported as a lost connection. The short
        // pause gives a wrong report time to arrive.
        host->close(opened.key);
        co_await runtime.sleep_for(milliseconds(20));
        EXPECT_EQ(lost.size(), 1);
        EXPECT_FALSE(co_await host->ask(opened.key, "openUi", {}, seconds(1)));
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, APluginServesItsOwnPagesUntilItEnds) {
    run([&]() -> Task<> {
        auto opened = open();
        FarPage page(runtime, opened);
        CO_TRY(co_await page.load());
        // Port 0 lets the system choose a free port. The answer names the one chosen, which the
        // rest of the test uses.
        auto port =
            CO_TRY(co_await page.call_blocking("http.listen", {{"port", 0}}))["value"]["port"].get<int>();
        auto taken = CO_TRY(co_await page.call_blocking("http.listen", {{"port", port}}));
        EXPECT_EQ(taken["code"], "EADDRINUSE");
        EXPECT_THAT(
            taken["error"].get<std::string>(),
            StartsWith("listen EADDRINUSE: address already in use 127.0.0.1:" + std::to_string(port) + " ("));

        // The test plays two roles: the browser that requests a page from the plugin's web server, and the
        // plugin that answers the request.
        FarPage browser(runtime, {.key = "", .origin = "http://localhost:" + std::to_string(port)});
        // The empty text marks that there is no answer yet; the wait below ends when it changes.
        Result<std::string> answer = "";
        // Runs as a separate task, because the browser's request stays open until the plugin has
        // answered, and that happens further down in this coroutine.
        runtime.spawn([&]() -> Task<> {
            answer = co_await browser.get("/a?b=c", "body");
            co_return Result<>();
        });
        auto asked = co_await page.next();
        EXPECT_EQ(asked["method"], "http");
        EXPECT_EQ(asked["args"]["url"], "/a?b=c");
        EXPECT_EQ(asked["args"]["port"], port);
        EXPECT_EQ(asked["args"]["body"], "Ym9keQ==");
        // The reply refers to the number in the request. Bodies travel in base64, "aGk=" being
        // "hi", which gives a content-length of 2. The header's two values, a text and a number,
        // are joined to "1, 2".
        co_await page.send(
            {{{"id", 1},
              {"op", "host.reply"},
              {"args",
               {{"id", asked["call"]},
                {"ok", true},
                {"value", {{"status", 201}, {"headers", {{"X-A", {"1", 2}}}}, {"body", "aGk="}}}}}}});
        co_await until([&] { return answer != ""; });
        EXPECT_EQ(answer,
                  "HTTP/1.1 201 Created\r\nx-a: 1, 2\r\ncontent-length: 2\r\nconnection: close\r\n\r\nhi");
        // Nobody answers for the plugin here, so the 403 must come from the host itself.
        EXPECT_THAT(CO_TRY(co_await browser.get("/", "", {{"Host", "evil.example"}})),
                    StartsWith("HTTP/1.1 403"));

        host->close(opened.key);
        EXPECT_FALSE(co_await browser.get("/"));
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, ACallHasRoomForAFileOfFullSize) {
    run([&]() -> Task<> {
        FarPage page(runtime, open());
        CO_TRY(co_await page.load());
        // Base64 turns 3 bytes into 4 characters: 67,108,864 / 3 * 4 gives 89,478,484. Spaces are
        // allowed before a JSON value, so the body stays a valid message despite its size.
        const std::string as_base64(std::size_t(64 << 20) / 3 * 4, ' ');
        EXPECT_THAT(CO_TRY(co_await page.get("rpc", as_base64 + "{}")), StartsWith("HTTP/1.1 200"));
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, AMessageThatWouldFillTheMemoryIsNotRead) {
    run([&]() -> Task<> {
        FarPage page(runtime, open({"connection.read"}));
        CO_TRY(co_await page.load());
        std::string many = R"({"op":"connection.list","args":[)";
        // The text has only about 10 million characters, far fewer than the file-sized call above,
        // but it describes five million values. A limit on the length of the text would therefore
        // let it through.
        for (int i = 0; i < 5'000'000; ++i) many += "0,";
        EXPECT_THAT(CO_TRY(co_await page.get("rpc", many + "0]}")), HasSubstr(R"("ok":false)"));
        EXPECT_TRUE(done.empty());
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, APluginThatFloodsTheProgramHasToWait) {
    run([&]() -> Task<> {
        FarPage page(runtime, open({"connection.read"}));
        CO_TRY(co_await page.load());
        Json calls = Json::array();
        for (int i = 0; i < 2000; ++i) calls.push_back({{"id", i}, {"op", "connection.list"}});
        auto start = runtime.now();
        co_await page.send(calls);
        for (int i = 0; i < 2000; ++i) co_await page.next();
        // The flood is slowed down and not cut: all 2000 calls are answered and reach the program,
        // but not in less than 350 milliseconds.
        EXPECT_GT(runtime.now() - start, milliseconds(350));
        EXPECT_EQ(done.size(), 2000);
        co_return Result<>();
    });
}

TEST_F(PluginHostTest, APluginThatReadsNoAnswersCanStillMakeABlockingCall) {
    EXPECT_TRUE(write_file(folder.path / "large", std::string(100'000, 'x')));
    run([&]() -> Task<> {
        FarPage page(runtime, open());
        CO_TRY(co_await page.load());
        Json calls = Json::array();
        // In base64 each answer has more than 133,000 characters, so all of them together would
        // take up over 290 million. The page reads none, and the blocking call at the end must not
        // queue up behind them.
        for (int i = 0; i < 2200; ++i)
            calls.push_back({{"id", i}, {"op", "fs.readFile"}, {"args", {{"path", "large"}}}});
        co_await page.send(calls);
        // waits until the program has reached its limit of unanswered calls
        co_await runtime.sleep_for(seconds(3));
        EXPECT_TRUE(CO_TRY(co_await page.call_blocking("host.info", {}))["ok"]);
        co_return Result<>();
    });
}

}  // namespace
}  // namespace kq
