#include "features/chat/chat.h"

#include "session/session_test.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ChatTest : SessionTest {
    ChatTest() { add_chat(router, registry); }
    // The texts that the tab keeps of a conversation.
    std::vector<std::string> kept(const std::string& conversation) {
        std::vector<std::string> texts;
        for (const Json& message : ask("chat:get-messages", {{"channelId", conversation}}).value())
            texts.push_back(text_at(message, "text"));
        return texts;
    }
};

TEST_F(ChatTest, MessagesAreFiledByTheOtherSideOfTheConversation) {
    for (auto [said, shown] :
         {std::pair("targetmode=1 msg=hi target=10 invokerid=11 invokeruid=a\\/b=",
                    "chat pm-uid-a%2Fb%3D hi"),
          {"targetmode=1 msg=ho target=11 invokerid=10 invokeruid=uid10", "chat pm-uid-uid11 ho"},
          {"targetmode=1 msg=ho target=77 invokerid=10 invokeruid=uid10", "chat pm-77 ho"},
          {"targetmode=2 msg=all invokerid=11", "chat ch-1 all"},
          {"targetmode=3 msg=all invokerid=11", "chat server-root all"}})
        EXPECT_THAT(after("notifytextmessage " + std::string(said)), ElementsAre(shown));
    // What the pages know of the author is up to date.
    handle(*tab, "notifyclientmoved clid=12 ctid=3 reasonid=2");
    EXPECT_THAT(after("notifytextmessage targetmode=3 msg=here invokerid=12"),
                ElementsAre("chat server-root here"));
}

TEST_F(ChatTest, TheTabKeepsItsConversationsUntilItIsClosed) {
    std::string endless = "x";
    for (int i = 0; i < 100'000; ++i) endless += "ä";
    handle(*tab, "notifytextmessage targetmode=2 msg=one invokerid=11");
    handle(*tab, "notifytextmessage targetmode=2 msg=two cid=3 invokerid=11");
    handle(*tab, "notifytextmessage targetmode=3 msg=" + endless);
    reset_session(*tab);
    EXPECT_THAT(kept("ch-1"), ElementsAre("one"));
    EXPECT_THAT(kept("server-root"), ElementsAre(endless.substr(0, 16'383)));
    EXPECT_EQ(ask("chat:clear-messages", "ch-1"), nullptr);
    EXPECT_THAT(kept("ch-1"), IsEmpty());
    EXPECT_THAT(kept("ch-3"), ElementsAre("two"));
    ask("chat:clear-messages", Json::object());
    EXPECT_THAT(kept("ch-3"), IsEmpty());

    close_tab(registry, "tab-1");
    handle(*tab, "notifytextmessage targetmode=3 msg=ghost invokerid=11");
    EXPECT_TRUE(tab->of<ChatState>().messages.empty());
    EXPECT_EQ(ask("chat:clear-messages"), nullptr);
    EXPECT_EQ(ask("chat:send-message"), fail("Nicht verbunden"));
}

TEST_F(ChatTest, WhatTheUserWritesGoesToTheConversationThatItIsMeantFor) {
    auto friends = open_tab("friends");
    friends->session.clients.merge({{"clid", "5"}, {"client_unique_identifier", "a+b/c%="}});
    registry.active = "friends";
    auto target = [&](const char* conversation) {
        commands.clear();
        auto answer = ask("chat:send-message", {{"channelId", conversation}, {"text", "Hi"}});
        return answer ? commands.at(0) : answer.error().text;
    };
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=5 msg=Hi");
    EXPECT_EQ(target("pm-uid-nobody"), "Privatchat-Partner ist nicht online");
    EXPECT_EQ(target("pm-6"), "sendtextmessage targetmode=1 target=6 msg=Hi");
    EXPECT_EQ(target("server"), "sendtextmessage targetmode=3 target=0 msg=Hi");
    EXPECT_EQ(target("server-root"), "sendtextmessage targetmode=3 target=0 msg=Hi");
    EXPECT_EQ(target("ch-ch-4"), "sendtextmessage targetmode=2 target=4 msg=Hi");
}

}  // namespace
}  // namespace kq
