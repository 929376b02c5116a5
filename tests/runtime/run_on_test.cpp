#include "runtime/run_on.h"

#include "runtime/runtime_thread.h"

namespace kq {
namespace {

// Two threads send tasks to each other. While a thread runs a task, the thread that has sent it must not use
// the task's data.
TEST(RunOn, CarriesWorkToAnotherThreadAndTheResultBack) {
    Runtime here;
    RuntimeThread there("kq-there");
    int open = 200, counted_here = 0, counted_there = 0;
    for (int i = 0; i < 200; ++i)
        here.spawn([&, i]() -> Task<> {
            auto work = [&, text = std::to_string(i)]() -> Task<std::string> {
                ++counted_there;
                co_await there.runtime.sleep_for(milliseconds(1));
                auto back = co_await run_on(here, there.runtime, [&, text]() -> Task<std::string> {
                    ++counted_here;
                    if (text == "7") co_return fail("not seven");
                    co_return text + "!";
                });
                co_return back;
            };
            auto result = co_await run_on(there.runtime, here, work);
            EXPECT_EQ(result, i == 7 ? Result<std::string>(fail("not seven")) : std::to_string(i) + "!");
            if (--open == 0) here.stop();
            co_return Result<>();
        });
    here.run();
    EXPECT_EQ(counted_here, 200);
    there.stop();
    EXPECT_EQ(counted_there, 200);
}

}  // namespace
}  // namespace kq
