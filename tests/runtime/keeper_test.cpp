/*
 * Checks that a keeper stores the newest version of several values, tries again after a failure
 * and reports trouble without repeating itself. Calling what file() returns only hands over a
 * version, and the write function runs later, while the runtime runs. The first test uses
 * simulated time and the second a real slow write.
 */
#include "runtime/keeper.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

namespace kq {
namespace {

using testing::ElementsAre;

TEST(Keeper, TriesAgainUntilTheDiskTakesItAndTellsOnce) {
    Runtime runtime{Runtime::Timing::simulated};
    Keeper keeper(runtime);
    std::vector<std::string> told, written;
    keeper.tell = [&](const Error& reason) { told.push_back(reason.text); };
    bool is_full = true;
    auto file = [&](std::string name) {
        return keeper.file<int>([&, name](int version) -> Result<> {
            if (is_full) return fail("disk full");
            written.push_back(name + " " + std::to_string(version));
            return {};
        });
    };
    auto sound = file("sound"), mute = file("mute");
    for (int version : {1, 2}) {
        sound(version);
        runtime.run_for(seconds(1));
        mute(version);
        runtime.run_for(seconds(60));
    }
    // Two files failed for about two minutes, yet the reason was told once.
    EXPECT_THAT(told, ElementsAre("disk full"));
    is_full = false;
    runtime.run_for(seconds(5));
    // Version 1 was replaced while the disk was full, so only version 2 of each file is written.
    EXPECT_THAT(written, ElementsAre("sound 2", "mute 2"));

    is_full = true;
    // The successful writes ended the first trouble, so a new failure is told again.
    sound(3);
    runtime.run_for(seconds(1));
    EXPECT_THAT(told, ElementsAre("disk full", "disk full"));
    is_full = false;
    runtime.spawn(keeper.finish());  // the program ends and stores everything
    runtime.run_for(seconds(1));
    EXPECT_EQ(written.back(), "sound 3");
}

// While the user drags a slider, each step changes a setting, faster than a slow disk can store it. The
// program may skip steps, but must store the newest one.
TEST(Keeper, ASlowDiskGetsTheNewestAndHoldsUpNobody) {
    Runtime runtime;
    Keeper keeper(runtime);
    std::atomic<int> at_once = 0, most_at_once = 0;
    std::vector<int> written;
    auto write = [&](int version) {
        most_at_once = std::max<int>(most_at_once, ++at_once);
        // One write outlasts many of the steps, which are 1 ms apart, so most versions are
        // replaced before their turn. Storing them all would take 270 writes.
        std::this_thread::sleep_for(milliseconds(75));
        // The vector has no lock and relies on the writes coming one at a time, which `at_once`
        // checks.
        written.push_back(version);
        --at_once;
        return Result<>();
    };
    std::vector files{keeper.file<int>(write), keeper.file<int>(write), keeper.file<int>(write)};
    runtime.spawn([&]() -> Task<> {
        for (int step = 1; step <= 90; ++step) {
            for (auto& keep : files) keep(step);
            co_await runtime.sleep_for(milliseconds(1));
        }
        CO_TRY(co_await keeper.finish());
        runtime.stop();
        co_return Result<>();
    });
    runtime.run();
    EXPECT_EQ(most_at_once, 1);
    EXPECT_THAT(std::vector(written.end() - 3, written.end()), ElementsAre(90, 90, 90));
    EXPECT_LT(written.size(), 12u);
}

}  // namespace
}  // namespace kq
