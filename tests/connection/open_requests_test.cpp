#include "connection/open_requests.h"

#include <gtest/gtest.h>

#include "session/refusals.h"

namespace kq {
namespace {

using Rows = std::vector<PropertyMap>;

struct OpenRequestsTest : testing::Test {
    Runtime runtime{Runtime::Timing::simulated};
    OpenRequests requests;

    struct Asked {
        std::string code;
        ReplyReceiver<CommandReply> receiver;
    };
    Asked ask(std::string command, Parameters params = {}) {
        auto [sender, receiver] = make_reply<CommandReply>(runtime);
        auto text = requests.add(Request{std::move(command), std::move(params), {}, std::move(sender)});
        return {parse_commands(text).front().params["return_code"], std::move(receiver)};
    }
    void receive(std::string_view text) {
        for (const auto& command : parse_commands(text)) requests.take(command);
    }
    CommandReply answer(Asked& asked) {
        std::optional<CommandReply> reply;
        runtime.spawn([&]() -> Task<> {
            reply = co_await asked.receiver.wait(runtime.now());
            co_return Result<>();
        });
        runtime.run_until_idle();
        return reply.value_or(fail("still open"));
    }
};

TEST_F(OpenRequestsTest, TheReturnCodeBelongsToTheFirstEntry) {
    EXPECT_EQ(requests.add(Request{"clientmove", {{"clid", "1"}, {"|", ""}, {"clid", "2"}}, {"quiet"}, {}}),
              "clientmove clid=1 return_code=kq-1|clid=2 -quiet");
}

TEST_F(OpenRequestsTest, EachRequestGetsItsOwnRows) {
    auto first = ask("clientlist"), second = ask("clientlist"), third = ask("clientgetdbidfromuid");
    receive("clid=1 cid=7|clid=2");
    receive("notifyclientdbidfromuid cldbid=5");
    receive("notifyclientlist clid=3");
    receive("notifysomethingelse clid=9");
    receive("error id=0 msg=ok return_code=" + first.code);
    receive("clid=4 clid=5");
    EXPECT_EQ(answer(second), fail("still open"));
    receive("error msg=ok return_code=" + second.code);
    // the program ignores a second answer to the same request
    receive("error id=0 return_code=" + second.code);
    receive("error id=0 return_code=" + third.code);

    EXPECT_EQ(*answer(first), (Rows{{{"clid", "1"}, {"cid", "7"}}, {{"clid", "2"}}, {{"clid", "3"}}}));
    EXPECT_EQ(*answer(second), (Rows{{{"clid", "5"}}}));
    EXPECT_EQ(*answer(third), (Rows{{{"cldbid", "5"}}}));
}

TEST_F(OpenRequestsTest, SomeAnswersAreNotCalledLikeTheirCommand) {
    for (auto [command, answer_name] : {std::pair("channelgetdescription", "notifychanneldescription"),
                                        {"channelgetdescription", "notifychanneldescriptionchanged"},
                                        {"clientgetnamefromuid", "notifyclientnamefromuid"},
                                        {"getconnectioninfo", "notifyconnectioninfo"},
                                        {"playlistcreate", "notifyplaylistcreated"},
                                        {"serverrequestconnectioninfo", "notifyserverconnectioninfo"},
                                        {"servergetvariables", "notifyserverupdated"},
                                        {"messageget", "notifymessage"},
                                        {"querycreate", "notifyquerycreated"},
                                        {"tokenactionlist", "notifytokenactions"}}) {
        auto asked = ask(command);
        receive(std::string(answer_name) + " x=1");
        receive("error id=0 return_code=" + asked.code);
        EXPECT_EQ(*answer(asked), (Rows{{{"x", "1"}}})) << command;
    }
}

TEST_F(OpenRequestsTest, ACodeHoldsForAllEntriesOfItsLine) {
    auto first = ask("servergrouplist"), second = ask("channellist");
    receive("notifyservergrouplist sgid=1 return_code=" + first.code + "|sgid=2");
    receive("cid=1 return_code=" + second.code + "|cid=2");
    for (auto* asked : {&first, &second}) receive("error id=0 return_code=" + asked->code);
    EXPECT_EQ(*answer(first), (Rows{{{"sgid", "1"}}, {{"sgid", "2"}}}));
    EXPECT_EQ(*answer(second), (Rows{{{"cid", "1"}}, {{"cid", "2"}}}));
}

TEST_F(OpenRequestsTest, IfRowsHaveCodesThoseWithoutBelongToNoRequest) {
    auto first = ask("servergrouplist"), second = ask("servergrouplist");
    receive("notifyservergrouplist sgid=1");
    receive("notifyservergrouplist sgid=2 return_code=" + second.code);
    receive("notifyservergrouplist sgid=3");
    receive("notifyservergrouplist sgid=4 return_code=" + first.code);
    for (auto* asked : {&first, &second}) receive("error id=0 return_code=" + asked->code);
    EXPECT_EQ(*answer(first), (Rows{{{"sgid", "4"}}}));
    EXPECT_EQ(*answer(second), (Rows{{{"sgid", "2"}}}));
}

TEST_F(OpenRequestsTest, SomeAnswersHaveCodesAndOthersNot) {
    auto groups = ask("servergrouplist"), channels = ask("channellist"), people = ask("clientlist");
    receive("notifyservergrouplist sgid=1 return_code=" + groups.code);
    receive("error id=0 return_code=" + groups.code);
    receive("cid=1|cid=2");
    receive("error id=0 return_code=" + channels.code);
    receive("notifyclientlist clid=1");
    receive("error id=0 return_code=" + people.code);
    EXPECT_EQ(answer(groups)->size(), 1u);
    EXPECT_EQ(answer(channels)->size(), 2u);
    EXPECT_EQ(answer(people)->size(), 1u);
}

TEST_F(OpenRequestsTest, ARefusalIsAnErrorForItsRequestOnly) {
    auto asked = ask("clientkick"), other = ask("clientlist");
    Command refusal =
        parse_commands("error id=2568 msg=no\\spermission extra_msg=x return_code=" + asked.code).front();
    EXPECT_EQ(requests.answered_command(refusal), "clientkick");
    requests.take(refusal);
    EXPECT_EQ(requests.answered_command(refusal), "");
    EXPECT_EQ(answer(asked), std::unexpected(Error{"no permission (x)", 2568, refusal::not_allowed, "x"}));
    EXPECT_EQ(answer(other), fail("still open"));
}

// The server never answers one request. Later requests must still get their own answers.
TEST_F(OpenRequestsTest, ForgetsWhatWasNeverAnsweredOnceSomethingNewerIs) {
    {
        auto given_up = ask("clientlist");
    }
    auto patient = ask("channellist"), second = ask("serverinfo"), third = ask("clientlist");
    receive("error id=0 return_code=" + second.code);
    receive("error id=0 return_code=" + patient.code);
    receive("clid=8");
    receive("error id=0 return_code=" + third.code);
    EXPECT_EQ(*answer(third), (Rows{{{"clid", "8"}}}));
}

// A hostile server sends rows without ever completing an answer. Without a limit, they would fill the memory
// within minutes.
TEST_F(OpenRequestsTest, AllAnswersTogetherHaveALimit) {
    const std::string large(10'000, 'x');
    requests.most_bytes = 128'000;
    auto fill = [&](const Asked& asked) {
        for (int i = 0; i < 10; ++i)
            requests.take({"notifyclientinfo", {{"return_code", asked.code}, {"text", large}}});
    };
    {
        auto given_up = ask("clientinfo");
        fill(given_up);
    }
    auto first = ask("clientinfo"), second = ask("clientinfo");
    fill(first);
    fill(second);
    for (auto* asked : {&first, &second}) receive("error id=0 return_code=" + asked->code);
    EXPECT_EQ(answer(first)->size(), 10u);
    EXPECT_EQ(answer(second)->size(), 2u);
    auto third = ask("clientinfo");
    fill(third);
    receive("error id=0 return_code=" + third.code);
    EXPECT_EQ(answer(third)->size(), 10u);
}

// The program compares each line from the server with all open requests, so their number is limited.
TEST_F(OpenRequestsTest, AServerThatAnswersNothingIsNotWaitedForWithoutEnd) {
    auto patient = ask("clientlist");
    for (int i = 0; i < 10'000; ++i) requests.add(Request{"setconnectioninfo", {}, {}, {}});
    auto command_of = [&](int number) {
        return requests.answered_command({"error", {{"return_code", "kq-" + std::to_string(number)}}});
    };
    EXPECT_EQ(command_of(2), "");
    EXPECT_EQ(command_of(10'001), "setconnectioninfo");
    receive("error id=0 return_code=" + patient.code);
    EXPECT_TRUE(answer(patient).has_value());
}

}  // namespace
}  // namespace kq
