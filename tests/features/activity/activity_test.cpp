/*
 * Runs the activity feature against a fake web, a scripted server and a list of windows that the
 * tests fill. Registering the feature gives it a callback for the windows, and run_for lets it
 * work for a while. What it then tells the servers is recorded as commands, which the tests read
 * back and empty. Covered are telling and taking back the own activity, asking for those of
 * others, keeping the switch, and renewing the list of games.
 */
#include "features/activity/activity.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "base/moment.h"
#include "features/activity/detection.h"
#include "features/features.h"
#include "session/properties.h"
#include "support/fake_web.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::Contains, testing::ElementsAre, testing::IsEmpty, testing::Not;

const std::string factorio = R"({"tlvAct":{"d":"","k":"game","n":"Factorio"}})";

struct ActivityTest : testing::Test, TestProgram {
    FakeWeb web;
    std::vector<DesktopWindow> windows;
    std::atomic<int> looks = 0;

    // The callback reads the windows anew at each look, so a test can change them between two
    // calls of run_for. The counter shows whether the program looked at all.
    void start(const std::string& service = "") {
        add_activity(router, registry, web.client(), service, [this] {
            ++looks;
            return windows;
        });
    }
    // The own client has the id 1 here, and its announced activity is later found under that id.
    std::shared_ptr<Tab> join(const std::string& id) {
        auto tab = open_tab(id);
        tab->session.clients.merge({{"clid", "1"}, {"client_nickname", "Ann"}});
        return tab;
    }
    // An unknown client gives "" as well, so a test that expects "" should know that the client is
    // in the list.
    static std::string entry(Tab& tab, std::int64_t clid) {
        auto client = tab.session.clients.find(clid);
        return client ? prop_text(*client, "client_meta_data") : "";
    }
    // Returns the activities that the program has sent to servers since the last call.
    std::vector<std::string> sent() {
        std::vector<std::string> entries;
        // Other commands are dropped here too. An activity that is taken back shows up as "".
        for (auto& text : std::exchange(commands, {}))
            if (text.starts_with("clientupdate client_meta_data"))
                entries.push_back(parse_commands(text).at(0).params.at("client_meta_data"));
        return entries;
    }
};

TEST_F(ActivityTest, IsToldToEveryServerOnceAndTakenBackAtOnce) {
    start();
    runtime.run_for(minutes(1));
    EXPECT_EQ(looks, 0) << "there is nobody to tell";

    auto a = join("a"), b = join("b"), c = join("c");
    // This tab is not connected yet, so the two entries expected below are those of a and b.
    c->session.state = TabState::connecting;
    windows = {{"/x/factorio", "Factorio"}};
    runtime.run_for(minutes(1));
    EXPECT_THAT(sent(), ElementsAre(factorio, factorio));
    EXPECT_EQ(ask("activity:get-current"),
              (Json{{"kind", "game"}, {"name", "Factorio"}, {"detail", nullptr}}));

    server = [](auto&) { return fail("no"); };
    windows.clear();
    // Within 15 seconds each of the two servers refuses once. The next 10 seconds must bring
    // exactly one more attempt for each.
    runtime.run_for(seconds(15));
    EXPECT_THAT(sent(), ElementsAre("", "")) << "refused";
    server = [](auto&) { return std::vector<PropertyMap>(); };
    runtime.run_for(seconds(10));
    EXPECT_THAT(sent(), ElementsAre("", "")) << "tried again";
    windows = {{"/x/factorio", "Factorio"}};
    runtime.run_for(seconds(10));
    EXPECT_EQ(entry(*b, 1), factorio);
    // Drops the announcements of the second Factorio start, so that the next check sees only what
    // the switch causes.
    commands.clear();

    // One server never answers. The program must still tell the other server at once.
    settings.set("activity", {{"more", 1}});
    // Commands to a now end in a reader that does nothing, so the single "" expected below comes
    // from b.
    a->outgoing.set_reader([](auto) {});
    // The call is spawned, so the test goes on after one second even if the call still waits for
    // a.
    runtime.spawn([&]() -> Task<> {
        co_await router.dispatch("activity:set-settings", {{"share", false}, {"games", "no"}}, "main");
        co_return Result<>();
    });
    runtime.run_for(seconds(1));
    EXPECT_THAT(sent(), ElementsAre(""));
    // The unknown key "more" survives the change. "games" came as a text instead of true or false,
    // so it is not stored and still reads as true.
    EXPECT_EQ(settings.all()["activity"], (Json{{"more", 1}, {"share", false}}));
    EXPECT_EQ(ask("activity:get-settings"), (Json{{"share", false}, {"games", true}, {"music", true}}));

    looks = 0;
    runtime.run_for(minutes(1));
    EXPECT_EQ(ask("activity:get-current"), Json());
    EXPECT_EQ(looks, 0) << "no window is looked at";
    EXPECT_THAT(sent(), IsEmpty());
}

// The user switches sharing off while the program searches the open windows for games. The program must not
// publish a game that it finds then.
TEST_F(ActivityTest, NothingIsPublishedAfterSharingWasSwitchedOff) {
    windows = {{"/x/factorio", "Factorio"}};
    bool switched = false;
    // The first look posts the switch and then sleeps for 50 milliseconds, which gives the switch
    // time to take effect before the windows are returned.
    add_activity(router, registry, web.client(), "", [&] {
        if (!std::exchange(switched, true))
            runtime.post([&] {
                runtime.spawn([&]() -> Task<> {
                    co_await router.dispatch("activity:set-settings", {{"share", false}}, "main");
                    co_return Result<>();
                });
            });
        ::usleep(50'000);
        return windows;
    });
    join("a");
    runtime.run_for(minutes(1));
    // Without this check the test would also pass if no look had taken place.
    EXPECT_TRUE(switched);
    EXPECT_THAT(sent(), Not(Contains(factorio)));
}

TEST_F(ActivityTest, TheSwitchIsKeptForTheNextStartThoughTheDiskIsFull) {
    start();
    // Both values are tried, so that a default cannot pass for the stored choice.
    for (bool shares : {false, true}) {
        rlimit full{0, RLIM_INFINITY}, usual{RLIM_INFINITY, RLIM_INFINITY};
        // Writing beyond the size limit raises this signal, which would end the test process. When
        // it is ignored, the write fails with an error instead.
        std::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &full);
        ASSERT_TRUE(ask("activity:set-settings", {{"share", shares}}));
        ::setrlimit(RLIMIT_FSIZE, &usual);

        TestProgram next_start;
        // Copies the files as the next start would find them. The limit must be lifted by then,
        // because the copies have content.
        for (auto& file : fs::directory_iterator(folder.path))
            if (file.is_regular_file()) fs::copy(file, next_start.folder.path / file.path().filename());
        add_activity(next_start.program);
        EXPECT_EQ(read_activity_settings(next_start.settings.all()).share, shares);
    }
}

TEST_F(ActivityTest, OfOthersIsAskedForOnceInEachSession) {
    start();
    std::vector<std::string> asked;
    server = [&](const Request& request) -> CommandReply {
        if (request.command != "clientinfo") return std::vector<PropertyMap>();
        auto clid = request.params.at(0).second;
        asked.push_back(clid);
        // A refused question counts as asked: client 3 stays without an activity and is not asked
        // again in this session.
        if (clid == "3") return fail("invalid client");
        return std::vector<PropertyMap>{{{"client_nickname", "Bob"}, {"client_meta_data", factorio}}};
    };
    auto tab = join("a");
    auto arrive = [&] {
        tab->session.clients.merge({{"clid", "1"}});
        // These are 40 people, with the ids 2 to 41. Neither the own client 1 nor client 99, which
        // has another type, may be asked about.
        for (int clid = 2; clid <= 41; ++clid) tab->session.clients.merge({{"clid", std::to_string(clid)}});
        tab->session.clients.merge({{"clid", "99"}, {"client_type", "1"}});
    };
    arrive();
    std::vector<std::size_t> steps;
    for (int i = 0; i < 5; ++i) {
        runtime.run_for(seconds(2));
        steps.push_back(std::exchange(asked, {}).size());
    }
    // At most 15 questions go out in each step of two seconds: 15 + 15 + 10 = 40, then nothing is
    // left to ask.
    EXPECT_THAT(steps, ElementsAre(15, 15, 10, 0, 0));
    EXPECT_EQ(entry(*tab, 2), factorio);
    EXPECT_EQ(entry(*tab, 3), "");

    // The same people are online after a reconnect. The new list of clients does not contain their
    // activities, so the program asks for them again.
    tab->session.clients.clear();
    arrive();
    runtime.run_for(seconds(10));
    // All 40 are asked again, including client 3, which refused before.
    EXPECT_EQ(asked.size(), 40u);
    EXPECT_EQ(entry(*tab, 2), factorio);
}

TEST_F(ActivityTest, TheCatalogIsFetchedOnceAWeek) {
    const std::string address = "https://games.example.org/api/v9/applications/detectable";
    Json list = Json::array();
    // The fetched games are called "Game" and the stored one "Stored", but both belong to the same
    // executable. The name in the answer thus tells which list was used.
    for (int i = 0; i < 100; ++i)
        list.push_back({{"name", "Game"}, {"executables", {{{"os", "linux"}, {"name", "my-game"}}}}});
    web.pages[address] = {.status = 200, .body = list.dump()};
    windows = {{"/opt/my-game", "x"}};
    auto name = [&] {
        auto activity = ask("activity:get-current").value();
        return activity.is_null() ? "" : text_at(activity, "name");
    };
    start();
    EXPECT_EQ(name(), "");
    EXPECT_THAT(web.asked, IsEmpty()) << "there is no service";

    struct Case {
        Json age;  // age of the stored list of games in milliseconds, or a text to test an invalid time
        std::size_t asked;
    };
    constexpr std::int64_t week = 7 * 24 * 3'600'000;
    // One millisecond over a week is too old, one minute less is still fresh. A time one minute in
    // the future counts as fresh too, and a time that is no number leads to a new download.
    const Case cases[] = {{week + 1, 1}, {week - 60'000, 0}, {-60'000, 0}, {"old", 1}};
    for (auto& [age, expected] : cases) {
        Json fetched_at =
            age.is_number() ? Json(std::uint64_t(unix_milliseconds() - age.get<std::int64_t>())) : age;
        write_json_file(folder.path, "game-catalog.json",
                        {{"fetchedAt", fetched_at}, {"games", {{{"n", "Stored"}, {"x", {"my-game"}}}}}})
            .value();
        TestProgram other;
        // The copy offers the same pages but keeps its own record of requests, so each case counts
        // from zero.
        FakeWeb its_web = web;
        its_web.asked.clear();
        // The stored list must be in place before the feature is added, as it would be at a real
        // start.
        fs::copy_file(folder.path / "game-catalog.json", other.folder.path / "game-catalog.json");
        add_activity(other.router, other.registry, its_web.client(), "https://games.example.org",
                     [&] { return windows; });
        other.runtime.run_for(seconds(5));
        EXPECT_EQ(its_web.asked.size(), expected) << age;
        EXPECT_EQ(text_at(*other.ask("activity:get-current"), "name"), expected ? "Game" : "Stored") << age;
        if (expected) {
            auto stored = read_json_file(other.folder.path, "game-catalog.json");
            EXPECT_EQ(stored["games"].size(), 100u);
            // The download must also renew the stored time, or the next start would fetch the list
            // again.
            EXPECT_LT(unix_milliseconds() - stored["fetchedAt"].get<std::int64_t>(), 60'000);
        }
    }
}

}  // namespace
}  // namespace kq
