/*
 * Checks four ways in which concurrent callers share work: limited turns, one request for equal
 * questions, one write for several versions and one action for several changes. Time is simulated,
 * so the state at a given moment is exact and sleeps cost no real time. Each test starts work,
 * lets simulated time pass and compares what was added to `seen`.
 */
#include <gmock/gmock.h>

#include "runtime/debouncer.h"
#include "runtime/saver.h"
#include "runtime/semaphore.h"
#include "runtime/single_flight.h"

namespace kq {
namespace {

using testing::ElementsAre;

struct SharingTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};
    std::vector<std::string> seen;
};

TEST_F(SharingTest, AFewWorkAtATimeAndTheOthersFollowInTheirOrder) {
    Semaphore turns(2);
    auto work = [&](std::string name, Priority priority) {
        runtime.spawn([&, name, priority]() -> Task<> {
            auto turn = co_await turns.take(runtime, priority);
            seen.push_back(name);
            co_await runtime.sleep_for(seconds(1));
            co_return Result<>();
        });
    };
    for (auto name : {"a", "b", "c", "d"}) work(name, Priority::none);
    work("now", Priority::first);
    // At 0.5 seconds, "a" and "b" hold the two turns. They give them back at 1 second, and "now"
    // goes ahead of "c" and "d" because of its priority. "d" has to wait until 2 seconds.
    runtime.run_for(milliseconds(500));
    EXPECT_THAT(seen, ElementsAre("a", "b"));
    runtime.run_for(seconds(1));
    EXPECT_THAT(seen, ElementsAre("a", "b", "now", "c"));
    runtime.run_until_idle();
    // Once everyone has finished, a turn must be free again.
    work("later", Priority::none);
    runtime.run_until_idle();
    EXPECT_EQ(seen.back(), "later");
}

TEST_F(SharingTest, TheSameQuestionAskedMeanwhileGetsTheSameAnswer) {
    SingleFlight<int> answers;
    int asked = 0;
    auto ask = [&](std::string question) {
        runtime.spawn([&, question]() -> Task<> {
            auto answer = co_await answers.get(runtime, question, [&]() -> Task<int> {
                // Counts the requests that really run, so the number in an answer shows which
                // request it came from.
                int number = ++asked;
                co_await runtime.sleep_for(seconds(1));
                if (question == "bad") co_return fail("no " + std::to_string(number));
                co_return number;
            });
            seen.push_back(question + " " + (answer ? std::to_string(*answer) : answer.error().text));
            co_return Result<>();
        });
    };
    for (auto question : {"a", "bad", "a", "bad"}) ask(question);
    runtime.run_for(milliseconds(500));
    EXPECT_TRUE(answers.is_on_its_way("a"));
    runtime.run_until_idle();
    EXPECT_FALSE(answers.is_on_its_way("a"));
    // A finished answer is not kept for later callers, so this starts request 3.
    ask("a");
    runtime.run_until_idle();
    EXPECT_THAT(seen, testing::UnorderedElementsAre("a 1", "a 1", "bad no 2", "bad no 2", "a 3"));

    // Callers who ask for the same data share one request. `answers = {}` simulates a new login while such a
    // request is running. The earlier callers still get its answer. Later callers start a new request,
    // because they must not get data from before the login.
    seen.clear();
    ask("a");
    ask("a");
    runtime.run_for(milliseconds(500));
    answers = {};
    ask("a");
    // It is now 1.1 seconds since request 4 began, so its callers have their answer. Request 5
    // began at 0.5 seconds and runs until 1.5, so the next caller joins it.
    runtime.run_for(milliseconds(600));
    EXPECT_THAT(seen, ElementsAre("a 4", "a 4"));
    ask("a");
    runtime.run_until_idle();
    EXPECT_THAT(seen, ElementsAre("a 4", "a 4", "a 5", "a 5"));
}

TEST_F(SharingTest, TheNewestVersionIsSavedAndAllCallersAreTold) {
    std::vector<int> written;
    bool works = true;
    Saver<int> saver(runtime, [&](int version) {
        written.push_back(version);
        return works ? Result<>() : fail("disk full");
    });
    auto save = [&](int version) {
        runtime.spawn([&, version]() -> Task<> {
            auto saved = co_await saver.save(version);
            seen.push_back(std::to_string(version) + (saved ? "" : " " + saved.error().text));
            co_return Result<>();
        });
    };
    for (int version : {1, 2, 3}) save(version);
    runtime.run_until_idle();
    // Version 3 replaces 2 while 2 is still waiting, so 2 is not written. Its caller is still told
    // of success, because a newer version was saved.
    EXPECT_THAT(written, ElementsAre(1, 3));
    EXPECT_THAT(seen, ElementsAre("1", "2", "3"));

    works = false;
    save(4);
    runtime.run_until_idle();
    EXPECT_EQ(seen.back(), "4 disk full");
    works = true;
    // A version whose write failed does not count as saved, so the same 4 is written again.
    save(4);
    runtime.run_until_idle();
    EXPECT_EQ(seen.back(), "4");
    EXPECT_THAT(written, ElementsAre(1, 3, 4, 4));
}

TEST_F(SharingTest, ManyChangesGetOneActionAndLaterOnesTheNext) {
    Debouncer news;
    int state = 0;
    auto change = [&](int to, milliseconds pause = {}) {
        state = to;
        auto tell = [&]() -> Task<> {
            // Keeps the number from the beginning, because `state` may change during the sleep.
            auto told = std::to_string(state);
            seen.push_back(told + " begins");
            co_await runtime.sleep_for(seconds(1));
            seen.push_back(told + " ends");
            co_return Result<>();
        };
        news.act(runtime, tell, runtime.now() + pause);
    };
    for (int to : {1, 2, 3}) change(to);
    EXPECT_THAT(seen, ElementsAre()) << "the step that changes it may change more";
    runtime.run_for(milliseconds(500));
    for (int to : {4, 5}) change(to);
    // The action for 3 runs from 0 to 1 second. Changes 4 and 5 come at 0.5 seconds and wait for
    // its end, so a single action follows at 1 second and finds 5.
    runtime.run_for(seconds(1));
    EXPECT_THAT(seen, ElementsAre("3 begins", "3 ends", "5 begins"));
    runtime.run_until_idle();

    seen.clear();
    change(6, milliseconds(50));
    runtime.run_for(milliseconds(40));
    change(7, milliseconds(50));
    // 50 milliseconds have passed since change 6, so its action is due. Change 7 asked for a time
    // 40 milliseconds later, but this does not postpone the action, which reads the newest state,
    // 7.
    runtime.run_for(milliseconds(10));
    EXPECT_THAT(seen, ElementsAre("7 begins"));
}

}  // namespace
}  // namespace kq
