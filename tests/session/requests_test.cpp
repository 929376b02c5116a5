#include "session/requests.h"

#include "session_test.h"

namespace kq {
namespace {

struct RequestsTest : SessionTest {
    std::vector<std::string> answers;

    void ask(std::string command) {
        runtime.spawn([this, command]() -> Task<> {
            auto reply = co_await send_request(tab, command);
            answers.push_back(command + ": " +
                              (reply ? std::to_string(reply->size()) + " rows" : reply.error().text));
            co_return Result<>();
        });
    }
    Request next() { return std::get<Request>(*tab->outgoing.pop_now()); }
};

TEST_F(RequestsTest, EveryCallerGetsItsOwnAnswer) {
    for (auto command : {"first", "second", "third", "fourth"}) ask(command);
    runtime.run_for(seconds(1));
    Request first = next(), second = next();
    EXPECT_EQ(first.command, "first");
    second.reply.send(fail("not allowed"));
    first.reply.send(std::vector<PropertyMap>(2));
    next();  // drops the third request without an answer, as when the connection ends
    runtime.run_for(seconds(13));
    EXPECT_THAT(answers, testing::UnorderedElementsAre("second: not allowed", "first: 2 rows",
                                                       "third: Verbindung geschlossen"));
    runtime.run_for(seconds(1));
    EXPECT_EQ(answers.back(), "fourth: Command timeout: fourth");
    tab->outgoing.close();
    ask("late");
    runtime.run_for(seconds(0));
    EXPECT_EQ(answers.back(), "late: Verbindung geschlossen");
}

}  // namespace
}  // namespace kq
