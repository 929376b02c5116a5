#include "features/updates/updates.h"

#include <gmock/gmock.h>

#include <thread>

#include "base/translations.h"
#include "features/features.h"
#include "features/lifetime/lifetime.h"
#include "features/lifetime/quit.h"
#include "features/updates/setup.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::HasSubstr;

struct UpdatesTest : TestProgram, testing::Test {
    std::vector<std::string> asked;
    std::string info = R"({"beta": [{"platform": "linux", "version": {"major": 5}, "sha256": "00"}]})";
    std::uint64_t announced = 3;
    bool has_left = false;
    Updates updates{runtime,
                    events,
                    [this](HttpRequest request) -> Task<HttpAnswer> {
                        asked.push_back(request.url);
                        co_await runtime.sleep_for(seconds(1));
                        if (!request.receive) co_return HttpAnswer{.status = 200, .body = info};
                        if (!request.receive("abc", announced)) co_return fail("stopped");
                        co_return HttpAnswer{.status = 200};
                    },
                    "https://updates.example.org",
                    "",
                    settings,
                    [this] { has_left = true; }};
    UpdatesTest() { add_update_requests(router, updates); }
};

TEST_F(UpdatesTest, AreOfferedOnTheChannelThatTheUserHasChosen) {
    EXPECT_EQ(ask("updater:get-channel"), "beta");
    EXPECT_EQ(ask("updater:refresh").value()["latestVersion"], "5.0.0");
    EXPECT_EQ(ask("updater:set-channel", "a&b=c"), "a&b=c");
    EXPECT_EQ(ask("updater:refresh").value()["latestVersion"], nullptr);
    std::string phases;
    for (const Json& status : events_named("updater:on-status"))
        phases += status["phase"].get<std::string>() + " " + status["channel"].get<std::string>() + ", ";
    EXPECT_EQ(phases, "checking beta, available beta, checking a&b=c, upToDate a&b=c, ");

    info = R"({"a&b=c": [{"platform": "linux", "version": {"major": 9}}]})";
    EXPECT_FALSE(ask("updater:install"));
    EXPECT_THAT(asked.back(), HasSubstr("&version=9.0.0&channel=a%26b%3Dc"));
    EXPECT_EQ(ask("updater:set-channel", 5), 5);
    EXPECT_EQ(ask("updater:get-channel"), "beta");
    updates.service.clear();
    EXPECT_THAT(ask("updater:refresh").value()["message"].get<std::string>(), HasSubstr("services.updates"));
}

TEST_F(UpdatesTest, AreLeftInPeaceWhileTheirSetupIsAtWork) {
    const fs::path work = folder.path / "work";
    fs::create_directory(work);
    fs::create_symlink(work, folder.path / "update");
    write_file(work / "talvorikq-setup", "#!/bin/sh\nsleep 3\ntrue").value();
    fs::permissions(work / "talvorikq-setup", fs::perms::owner_all);
    ASSERT_TRUE(start_setup(work / "talvorikq-setup"));
    runtime.run_for(seconds(1));
    EXPECT_TRUE(fs::exists(work));
    while (is_folder_in_use(work)) std::this_thread::sleep_for(milliseconds(100));
    EXPECT_FALSE(ask("updater:install"));
    EXPECT_FALSE(fs::exists(work));
}

TEST_F(UpdatesTest, AreNotInstalledTwiceAtOnceNorIfTheyAreForgedOrHuge) {
    std::vector<std::string> errors;
    for (int i = 0; i < 2; ++i)
        runtime.spawn([&]() -> Task<> {
            errors.push_back((co_await router.dispatch("updater:install", nullptr, "main")).error().text);
            co_return Result<>();
        });
    runtime.run_for(minutes(1));
    ASSERT_EQ(errors.size(), 2);
    EXPECT_EQ(errors[0], "Es wird schon ein Update installiert");
    EXPECT_THAT(errors[1], HasSubstr("Prüfsumme stimmt nicht"));

    announced = 600 << 20;
    EXPECT_EQ(ask("updater:download").error().text, "Das Update-Archiv ist zu groß");
    asked.clear();
    updates.service = "http://updates.example.org";
    EXPECT_EQ(ask("updater:install").error().text, "Updates kommen nur über https");
    EXPECT_TRUE(asked.empty());
    EXPECT_FALSE(has_left);
}

TEST_F(UpdatesTest, NobodyWantsAnyMoreAreNotInstalledAndMayBeWantedAgain) {
    std::vector<std::string> errors;
    for (bool is_cancelled : {true, false}) {
        runtime.spawn([&]() -> Task<> {
            errors.push_back((co_await router.dispatch("updater:install", nullptr, "main")).error().text);
            co_return Result<>();
        });
        runtime.run_for(milliseconds(500));
        if (is_cancelled) EXPECT_EQ(ask("updater:cancel"), nullptr);
        runtime.run_for(minutes(1));
    }
    ASSERT_EQ(errors.size(), 2);
    EXPECT_EQ(errors[0], "Das Update wurde abgebrochen");
    EXPECT_THAT(errors[1], HasSubstr("Prüfsumme stimmt nicht"));
}

TEST_F(UpdatesTest, ThatFailAreToldWhenTheirWindowHasGone) {
    Scope page;
    router.set_page_scope([&](auto&) { return page; });
    for (bool is_closed : {false, true}) {
        runtime.spawn([&]() -> Task<> {
            EXPECT_FALSE(co_await router.dispatch("updater:install", nullptr, "updater"));
            co_return Result<>();
        });
        runtime.run_for(milliseconds(500));
        if (is_closed) page.end();
        runtime.run_for(minutes(1));
        auto told = events_named("updater:on-finish");
        ASSERT_EQ(told.size(), is_closed);
        if (is_closed) EXPECT_EQ(told[0]["words"]["key"], "failure.updateDamaged");
    }
}

TEST(UpdatesEnd, IsToldByTheProgramThatItStartsAndByOneThatRunsMeanwhile) {
    TestProgram test;
    set_locale("en");
    add_lifetime(test.program);
    add_updates(test.program);
    auto come_back = [&] {
        test.desktop.states["main"].focused = true;
        handle_window_event(test.program.windows, {WindowEvent::Kind::focused, "main", ""});
        test.runtime.run_for(seconds(1));
    };
    auto& messages = test.desktop.messages;
    test.runtime.spawn(open_windows(test.program, {"--update-end=No space left"}));
    test.runtime.run_for(seconds(1));
    come_back();
    ASSERT_EQ(messages.size(), 1);
    EXPECT_THAT(messages[0].text, HasSubstr("not updated. The reason:\n\nNo space left"));

    test.desktop.changes.clear();
    // An update fails while the user is working in another program. The program shows the reason when they
    // come back.
    test.desktop.states["main"].focused = false;
    for (auto reason : {"The network is down", "The network is down"}) {
        handle_second_start(test.program, {std::string("--update-end=") + reason});
        test.runtime.run_for(seconds(1));
    }
    EXPECT_EQ(messages.size(), 1);
    EXPECT_TRUE(test.desktop.changes.empty());
    come_back();
    ASSERT_EQ(messages.size(), 2);
    EXPECT_THAT(messages[1].text, HasSubstr("The network is down"));
    auto status = test.ask("updater:refresh").value();
    EXPECT_EQ(status["installation"]["values"]["reason"], "The network is down");
    EXPECT_EQ(status["canUpdate"], true);

    // After an update, a script starts the program again. If the user has already started it, the running
    // program must not show another message.
    handle_second_start(test.program, {"--update-end="});
    test.runtime.run_for(seconds(1));
    EXPECT_EQ(messages.size(), 2);

    // The program asks the user whether it may quit for the update. The update is installed before the user
    // answers. So the question is no longer needed, and the program closes it.
    test.open_tab("tab");
    handle_window_event(test.program.windows, {WindowEvent::Kind::page_loaded, "main", ""});
    test.program.get<Quit>().request(true);
    test.runtime.run_for(seconds(1));
    EXPECT_EQ(test.events_named("app:on-quit-confirm").size(), 1);
    ::setenv("APPIMAGE", "/bin/sh", 1);
    handle_second_start(test.program, {"--update-end="});
    test.runtime.run_for(seconds(1));
    ::unsetenv("APPIMAGE");
    EXPECT_EQ(test.events_named("app:on-quit-unneeded").size(), 1);
    ASSERT_EQ(messages.size(), 3);
    EXPECT_THAT(messages[2].text, HasSubstr("Restart it"));
    status = test.ask("updater:refresh").value();
    EXPECT_EQ(status["installation"]["key"], "updater.startAnew");
    EXPECT_EQ(status["canUpdate"], false);
}

}  // namespace
}  // namespace kq
