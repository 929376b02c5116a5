#include "features/chat/chat.h"

#include "features/features.h"
#include "protocol/password.h"
#include "session/session_test.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ChatTest : SessionTest {
    ChatTest() {
        add_chat(program);
        attach(*tab);
    }
    // Returns the texts of all messages that the tab has stored for a conversation.
    std::vector<std::string> kept(const std::string& conversation) {
        std::vector<std::string> texts;
        for (const Json& message : ask("chat:get-messages", {{"channelId", conversation}}).value())
            texts.push_back(text_at(message, "text"));
        return texts;
    }
};

TEST_F(ChatTest, MessagesAreSortedIntoTheirConversations) {
    for (auto [said, shown] :
         {std::pair("targetmode=1 msg=hi target=10 invokerid=11 invokeruid=a\\/b=",
                    "chat pm-uid-a%2Fb%3D hi"),
          {"targetmode=1 msg=ho target=11 invokerid=10 invokeruid=uid10", "chat pm-uid-uid11 ho"},
          {"targetmode=1 msg=ho target=77 invokerid=10 invokeruid=uid10", "chat pm-77 ho"},
          {"targetmode=2 msg=all invokerid=11", "chat ch-1 all"},
          {"targetmode=3 msg=all invokerid=11", "chat server-root all"}})
        EXPECT_THAT(after("notifytextmessage " + std::string(said)), ElementsAre(shown));
    // The author of this message has just entered another channel, and the pages already know that. So the
    // program sends them only the message, and no second event about the author.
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

TEST_F(ChatTest, KeepsTheNewestMessagesOfAFlood) {
    std::string start = "notifytextmessage targetmode=3 invokerid=11 msg=", text(16'000, 'x');
    for (int i = 0; i < 4000; ++i) handle(*tab, start + std::to_string(i) + text);
    auto& messages = tab->of<ChatState>().messages;
    EXPECT_GT(messages.size(), 1500u);
    EXPECT_LT(messages.size(), 2500u);

    // Pages request the messages whenever the user enters a channel. If they got all messages at once, the
    // page would freeze.
    auto texts = kept("server-root");
    EXPECT_EQ(texts.size(), 32u);
    EXPECT_EQ(texts.front(), "3968" + text);
    EXPECT_EQ(texts.back(), "3999" + text);
    for (int i = 0; i < 1000; ++i) handle(*tab, start + std::to_string(i));
    texts = kept("server-root");
    EXPECT_EQ(texts.size(), 500u);
    EXPECT_EQ(texts.back(), "999");
}

TEST_F(ChatTest, OfATooLongHistoryTheNewestPartStays) {
    server = [](const Request&) {
        std::string answer = "x";
        for (int i = 1; i <= 100; ++i)
            answer += (i > 1 ? "|" : " ") + ("msg=" + std::to_string(i)) + " timestamp=" + std::to_string(i);
        return rows(answer);
    };
    auto texts = kept("ch-1");
    ASSERT_EQ(texts.size(), 80u);
    EXPECT_EQ(texts.back(), "100");
}

TEST_F(ChatTest, TheServersHistoryIsReadOnceForEachLoginAndNothingIsDoubled) {
    handle(*tab, "notifytextmessage targetmode=2 msg=hi timestamp=5000 invokerid=11 invokername=Bob");
    server = [](const Request&) {
        return rows(
            "x msg=hi timestamp=5000 sender_name=Bob|msg=hi timestamp=5001 sender_name=Bob|msg|"
            "message=old timestamp=9 sender_unique_id=uid10");
    };
    EXPECT_THAT(kept("ch-1"), ElementsAre("old", "hi", "hi"));
    EXPECT_THAT(kept("ch-1"), ElementsAre("old", "hi", "hi"));
    EXPECT_THAT(commands, ElementsAre("conversationhistory cid=1 message_count=80"));
    EXPECT_EQ(tab->of<ChatState>().messages.front()["own"], true);
    // two windows request the same messages at the same time
    tab->of_login<ReadHistories>().conversations.clear();
    std::vector<std::size_t> sizes;
    for (int i = 0; i < 2; ++i)
        runtime.spawn([&]() -> Task<> {
            sizes.push_back(CO_TRY(co_await router.dispatch("chat:get-messages", "ch-1", "main")).size());
            co_return Result<>();
        });
    runtime.run_for(seconds(1));
    EXPECT_THAT(sizes, ElementsAre(3, 3));
    commands.clear();
    handle(*tab, "initserver aclid=10");
    EXPECT_THAT(kept("ch-1"), ElementsAre("old", "hi", "hi"));
    EXPECT_EQ(commands.size(), 1u);
    for (auto move : {"clid=11 ctid=1", "clid=10 ctid=3", "clid=10 ctid=1"})
        handle(*tab, "notifyclientmoved " + std::string(move));
    server = [](const Request&) { return rows("x msg=missed timestamp=7000 sender_name=Bob"); };
    EXPECT_THAT(kept("ch-1"), ElementsAre("old", "hi", "hi", "missed"));
    handle(*tab, "notifyclientmoved clid=11 ctid=3");
    EXPECT_THAT(kept("ch-1"), ElementsAre("old", "hi", "hi", "missed"));
    EXPECT_EQ(commands.size(), 2u);

    // If the user has removed messages, the server's history must not bring them back.
    ask("chat:clear-messages", "ch-1");
    handle(*tab, "initserver aclid=10");
    server = [](const Request&) { return rows("x msg=missed timestamp=7000|msg=new timestamp=7001"); };
    EXPECT_THAT(kept("ch-1"), ElementsAre("new"));
}

TEST_F(ChatTest, APrivateConversationLastsLongerThanAClientId) {
    handle(*tab, "notifytextmessage targetmode=1 msg=early target=10 invokerid=12");
    handle(*tab, "notifytextmessage targetmode=1 msg=late target=10 invokerid=12 invokeruid=uid12");
    EXPECT_THAT(kept("pm-12"), ElementsAre("early", "late"));
    EXPECT_THAT(kept("pm-uid-uid12"), ElementsAre("early", "late"));
    EXPECT_THAT(commands, IsEmpty());
}

TEST_F(ChatTest, APageThatHasLostItsPrivateConversationsFindsThoseThatWereOpen) {
    auto open = [&] {
        std::vector<std::string> shown;
        for (const Json& each : ask("chat:get-open-conversations").value())
            shown.push_back(text_at(each, "channelId") + " " + text_at(each, "partner"));
        return shown;
    };
    auto say = [&](std::string from) {
        handle(*tab, "notifytextmessage targetmode=1 msg=hi target=10 invokeruid=uid" + from +
                         " invokername=N" + from + " invokerid=" + from);
    };
    say("12");
    say("11");
    handle(*tab, "notifytextmessage targetmode=1 msg=ho target=12 invokerid=10 invokername=Me");
    handle(*tab, "notifytextmessage targetmode=2 msg=all invokerid=11");
    EXPECT_THAT(open(), ElementsAre("pm-uid-uid11 N11", "pm-uid-uid12 N12"));
    ask("connection:send-private-chat-status", {{"channelId", "pm-uid-uid12"}, {"status", "closed"}});
    EXPECT_THAT(open(), ElementsAre("pm-uid-uid11 N11"));
    say("12");
    for (int stranger = 100; stranger < 150; ++stranger) say(std::to_string(stranger));
    EXPECT_EQ(open().size(), 20u);
    EXPECT_EQ(open().back(), "pm-uid-uid149 N149");
}

TEST_F(ChatTest, ADeletedMessageIsGoneWhenTheServerAgrees) {
    handle(*tab, "notifytextmessage targetmode=2 msg=one timestamp=5000 invokerid=11");
    handle(*tab, "notifytextmessage targetmode=2 msg=two timestamp=5001 invokerid=11");
    tab->of_login<ReadHistories>().conversations.insert("ch-1");
    const Json message{{"channelId", "ch-1"}, {"timestamp", 5000}, {"password", "secret"}};
    server = [](auto&) { return fail("no right"); };
    EXPECT_EQ(ask("chat:delete-channel-message", message), fail("no right"));
    EXPECT_THAT(kept("ch-1"), ElementsAre("one", "two"));
    server = [](auto&) { return std::vector<PropertyMap>(); };
    EXPECT_EQ(ask("chat:delete-channel-message", message), nullptr);
    EXPECT_THAT(kept("ch-1"), ElementsAre("two"));
    EXPECT_EQ(commands.back(),
              "conversationmessagedelete cid=1 cpw=" + escape_value(hash_password("secret")) +
                  " timestamp_begin=5000 timestamp_end=5000 limit=1");
    server = [](auto&) { return std::unexpected(Error{"database empty result set", 1281}); };
    EXPECT_EQ(ask("chat:delete-channel-message", {{"channelId", "ch-1"}, {"timestamp", 5001}}), nullptr);
    EXPECT_THAT(kept("ch-1"), IsEmpty());
    EXPECT_EQ(ask("chat:delete-channel-message", {{"channelId", "ch-1"}}), fail("Ungültige Kanalnachricht"));
}

TEST_F(ChatTest, BothSeeEachOtherType) {
    for (auto [conversation, status] : {std::pair("pm-uid-uid12", "composing"),
                                        {"pm-12", "closed"},
                                        {"pm-0", "closed"},
                                        {"ch-1", "composing"}})
        EXPECT_EQ(
            ask("connection:send-private-chat-status", {{"channelId", conversation}, {"status", status}}),
            nullptr);
    EXPECT_THAT(commands, ElementsAre("clientchatcomposing clid=12", "clientchatclosed clid=12"));

    handle(*tab, "notifyclientchatcomposing clid=12 cluid=uid12");
    handle(*tab, "notifyclientchatclosed clid=77 clname=Eve");
    // client 10 is the user, so pages get no event about their typing
    handle(*tab, "notifyclientchatcomposing clid=10");
    std::vector<std::string> seen;
    for (auto& event : events_named("connection:on-private-chat-status"))
        seen.push_back(text_at(event, "nickname") + " " + text_at(event, "status") + " " +
                       text_at(event, "uniqueId"));
    EXPECT_THAT(seen, ElementsAre("Cid composing uid12", "Eve closed "));
}

TEST_F(ChatTest, AMessageGoesToTheConversationThatItIsMeantFor) {
    auto friends = open_tab("friends");
    friends->session.clients.merge({{"clid", "5"}, {"client_unique_identifier", "a+b/c%="}});
    registry.active = "friends";
    auto target = [&](const char* conversation) {
        commands.clear();
        auto answer = ask("chat:send-message", {{"channelId", conversation}, {"text", "Hi"}});
        return answer ? commands.back() : answer.error().text;
    };
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=5 msg=Hi");
    EXPECT_EQ(target("pm-uid-nobody"), "Privatchat-Partner ist nicht online");
    EXPECT_EQ(target("pm-6"), "sendtextmessage targetmode=1 target=6 msg=Hi");
    EXPECT_EQ(target("server"), "sendtextmessage targetmode=3 target=0 msg=Hi");
    EXPECT_EQ(target("server-root"), "sendtextmessage targetmode=3 target=0 msg=Hi");
    EXPECT_EQ(target("ch-ch-4"), "sendtextmessage targetmode=2 target=4 msg=Hi");
    for (auto nobody : {"u-6", "uid-x", "", "ch-", "0", "4x"}) {
        EXPECT_EQ(target(nobody), "Ungültiger Channel") << nobody;
        EXPECT_THAT(commands, IsEmpty());
    }

    // The partner writes from a second computer. The user's answers go to this computer until it leaves the
    // server.
    friends->session.clients.merge({{"clid", "7"}, {"client_unique_identifier", "a+b/c%="}});
    handle(*friends, "notifytextmessage targetmode=1 msg=ho target=10 invokerid=7 invokeruid=a+b\\/c%=");
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=7 msg=Hi");
    friends->session.clients.remove(7);
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=5 msg=Hi");

    // The partner loses the connection and reconnects. The server still lists the old client, but the answer
    // must go to the new one.
    handle(*friends, "notifytextmessage targetmode=1 msg=ho target=10 invokerid=5 invokeruid=a+b\\/c%=");
    handle(*friends,
           "notifycliententerview clid=9 cfid=0 ctid=1 reasonid=0 client_unique_identifier=a+b\\/c%=");
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=9 msg=Hi");
    // After two minutes the server still lists the old client. So the partner has not lost the connection,
    // but uses two computers. The answer goes to the computer from which they have written last.
    runtime.run_for(std::chrono::minutes(2));
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=5 msg=Hi");
    friends->session.clients.remove(9);

    // A user with two computers can send messages from one to the other.
    friends->session.own_clid = 5;
    friends->session.clients.merge({{"clid", "8"}, {"client_unique_identifier", "a+b/c%="}});
    EXPECT_EQ(target("pm-uid-a%2Bb%2fc%="), "sendtextmessage targetmode=1 target=8 msg=Hi");

    // The user gets a poke from a person in a channel to which they have not subscribed. They can answer as
    // long as the server confirms that the client id still belongs to this person.
    handle(*friends, "notifyclientpoke invokerid=30 invokeruid=far msg=come");
    server = [](const Request& request) {
        return request.command == "clientinfo" ? rows("x client_unique_identifier=far")
                                               : std::vector<PropertyMap>();
    };
    EXPECT_EQ(target("pm-uid-far"), "sendtextmessage targetmode=1 target=30 msg=Hi");
    emitted.clear();
    handle(*friends, "notifytextmessage targetmode=1 msg=Hi target=30 invokerid=5");
    EXPECT_EQ(events_named("chat:on-message")[0]["channelId"], "pm-uid-far");

    // The partner has connected from a second computer, too. So the program asks the server whether the first
    // client id still belongs to the partner. If the server does not answer, messages still go to the first
    // computer.
    handle(*friends, "notifycliententerview clid=31 cfid=0 ctid=1 reasonid=0 client_unique_identifier=far");
    runtime.run_for(std::chrono::minutes(2));
    auto answering = std::exchange(server, [](const Request& request) -> CommandReply {
        if (request.command == "clientinfo") return fail("too late", failure::unanswered);
        return std::vector<PropertyMap>();
    });
    target("pm-uid-far");
    server = std::move(answering);
    EXPECT_EQ(target("pm-uid-far"), "sendtextmessage targetmode=1 target=30 msg=Hi");
    friends->session.clients.remove(31);

    server = [](const Request&) { return rows("x client_unique_identifier=other"); };
    EXPECT_EQ(target("pm-uid-far"), "Privatchat-Partner ist nicht online");
}

}  // namespace
}  // namespace kq
