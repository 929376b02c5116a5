#include "features/server/server_requests.h"

#include <gtest/gtest.h>

#include "features/server/channel_form.h"
#include "protocol/password.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;

struct ServerRequests : testing::Test, TestProgram {
    ServerRequests() {
        add_tab_requests(router, registry);
        add_action_requests(router, registry);
    }
    std::vector<std::string> open_ids() {
        std::vector<std::string> ids;
        for (const auto& tab : registry.tabs) ids.push_back(tab->session.id);
        return ids;
    }
};

TEST_F(ServerRequests, WithoutATabTheAnswersAreNeutralOrSayWhatIsMissing) {
    EXPECT_EQ(ask("connection:list"),
              (Json{{"activeConnectionId", nullptr}, {"connections", Json::array()}}));
    EXPECT_EQ(ask("connection:get-state"), "disconnected");
    EXPECT_EQ(ask("connection:get-tree"), Json::array());
    EXPECT_EQ(ask("connection:get-server-info"), nullptr);
    EXPECT_EQ(ask("connection:disconnect"), "disconnected");
    EXPECT_EQ(ask("connection:set-recording", {{"recording", true}}), (Json{{"recording", true}}));
    EXPECT_EQ(ask("connection:set-active", {{"connectionId", "x"}}), fail("Verbindung nicht gefunden"));
    EXPECT_EQ(ask("connection:join-channel", {{"channelId", 1}}), fail("Nicht mit einem Server verbunden"));
    for (auto channel : {"connection:poke", "connection:set-own-nickname", "connection:kick-client"})
        EXPECT_EQ(ask(channel), fail("Nicht verbunden")) << channel;
    EXPECT_TRUE(emitted.empty());
}

TEST_F(ServerRequests, ClosingTheActiveTabGivesItsPlaceToTheLast) {
    for (auto id : {"a", "b", "c"}) open_tab(id);
    EXPECT_EQ(ask("connection:set-active", {{"connectionId", "b"}})->at("activeConnectionId"), "b");
    ask("connection:disconnect", {{"connectionId", "a"}});
    EXPECT_EQ(registry.active, "b");
    // The pages of "a" learn that it is gone, and nothing else under its id.
    EXPECT_EQ(events_named("connection:on-state-changed").back(),
              (Json{{"connectionId", "a"}, {"state", "disconnected"}}));

    emitted.clear();
    ask("connection:disconnect");
    EXPECT_EQ(registry.active, "c");
    EXPECT_EQ(events_named("connection:on-state-changed").at(0)["connectionId"], "c");
    EXPECT_EQ(ask("connection:get-state", {{"connectionId", "b"}}), "disconnected");

    open_tab("d");
    ask("connection:disconnect-all");
    EXPECT_TRUE(registry.tabs.empty());
    EXPECT_EQ(registry.active, std::nullopt);
}

TEST_F(ServerRequests, KeepsTheQuitMessageAmongTheOtherSettings) {
    EXPECT_EQ(ask("connection:get-quit-message"), "");
    ASSERT_TRUE(write_json_file(folder.path, "settings.json", {{"hwid", "1,2"}}));
    EXPECT_EQ(ask("connection:set-quit-message", {{"message", "Bye"}}), nullptr);
    EXPECT_EQ(ask("connection:get-quit-message"), "Bye");
    EXPECT_EQ(read_json_file(folder.path, "settings.json")["hwid"], "1,2");
    ASSERT_TRUE(write_json_file(folder.path, "settings.json", Json::array({"damaged"})));
    EXPECT_EQ(ask("connection:set-quit-message", {{"message", "Later"}}), nullptr);
    EXPECT_EQ(ask("connection:get-quit-message"), "Later");
}

TEST_F(ServerRequests, ActionsBecomeCommands) {
    auto tab = open_tab("a");
    tab->session.channels.merge({{"cid", "7"}});
    struct Case {
        const char* channel;
        Json payload;
        std::vector<std::string> commands;
    };
    const Case cases[] = {
        {"connection:kick-client",
         {{"clientId", 3}, {"reasonId", 4}, {"reason", "x"}},
         {"clientkick clid=3 reasonid=4 reasonmsg=x"}},
        {"connection:kick-client",
         {{"clientId", 3}, {"reasonId", "4"}},
         {"clientkick clid=3 reasonid=5 reasonmsg"}},
        {"connection:move-client", {{"clientId", 3}, {"channelId", "ch-12"}}, {"clientmove clid=3 cid=12"}},
        {"connection:move-client", {{"clientId", 3}, {"channelId", 12}}, {"clientmove clid=3 cid"}},
        {"connection:move-clients",
         {{"clientIds", {3, "4", -1, 5.0, 6}}, {"channelId", "2"}},
         {"clientmove clid=3 cid=2", "clientmove clid=6 cid=2"}},
        {"connection:join-channel",
         {{"channelId", "ch-7"}, {"password", "secret"}},
         {"clientmove clid=1 cid=7 cpw=" + escape_value(hash_password("secret"))}},
        {"connection:join-channel", {{"channelId", 7}}, {"clientmove clid=1 cid=7"}},
        {"connection:create-channel", {{"name", "New"}}, {"channelcreate cpid=0 channel_name=New"}},
        {"connection:delete-channel", {{"channelId", "ch-7"}}, {"channeldelete cid=7 force=1"}},
        {"connection:set-own-nickname", {{"nickname", "Bob"}}, {"clientupdate client_nickname=Bob"}},
    };
    for (const auto& [channel, payload, expected] : cases) {
        commands.clear();
        EXPECT_EQ(ask(channel, payload), nullptr) << channel;
        EXPECT_EQ(commands, expected) << channel;
    }

    commands.clear();
    tab->session.channels.merge({{"channel_name", "without a number"}});
    for (const Json& id : {Json("ch-"), Json("7a"), Json(8), Json()})
        EXPECT_EQ(ask("connection:join-channel", {{"channelId", id}}), fail("Ungültiger Channel"));
    tab->session.own_clid = 0;
    EXPECT_EQ(ask("connection:join-channel", {{"channelId", 7}}), fail("Nicht mit einem Server verbunden"));
    EXPECT_TRUE(commands.empty());
}

TEST_F(ServerRequests, ARefusalEndsTheSeriesAndIsHandedOn) {
    open_tab("a");
    server = [](const Request& request) -> CommandReply {
        if (request.params.front().second == "4") return fail("no permission");
        return std::vector<PropertyMap>();
    };
    EXPECT_EQ(ask("connection:move-clients", {{"clientIds", {3, 4, 5}}, {"channelId", "2"}}),
              fail("no permission"));
    EXPECT_EQ(commands.size(), 2u);

    server = [](auto&) { return fail("nickname in use"); };
    EXPECT_EQ(ask("connection:set-own-nickname", {{"nickname", "Bob"}}), fail("nickname in use"));
    EXPECT_EQ(events_named("connection:on-event-log").back()["level"], "error");
    EXPECT_EQ(ask("connection:poke", {{"clientId", 9}}), fail("nickname in use"));
    EXPECT_EQ(events_named("connection:on-event-log").size(), 1u);
    EXPECT_EQ(ask("connection:set-recording", {{"recording", true}}), (Json{{"recording", true}}));
}

TEST(ChannelForm, BecomesChannelProperties) {
    struct Case {
        Json form;
        Parameters properties;
    };
    const Case cases[] = {
        {Json::object(), {}},
        {{{"topic", nullptr}, {"isDefault", false}, {"maxClients", "25"}, {"encrypted", 1}}, {}},
        {{{"name", "A"}, {"topic", 5}}, {{"channel_name", "A"}, {"channel_topic", ""}}},
        {{{"iconId", 12.0}, {"neededTalkPower", -5}},
         {{"channel_icon_id", "0"}, {"channel_needed_talk_power", "-5"}}},
        {{{"password", ""}}, {{"channel_password", ""}, {"channel_flag_password", "0"}}},
        {{{"channelType", "semi-permanent"}, {"isDefault", true}},
         {{"channel_flag_permanent", "0"},
          {"channel_flag_semi_permanent", "1"},
          {"channel_flag_default", "1"}}},
        {{{"orderAfterChannelId", "ch-12"}, {"encrypted", true}},
         {{"channel_order", "12"}, {"channel_codec_is_unencrypted", "0"}}},
        {{{"maxClients", 25.5}, {"maxFamilyClients", "inherited"}},
         {{"channel_flag_maxclients_unlimited", "0"},
          {"channel_maxclients", "25.5"},
          {"channel_flag_maxfamilyclients_inherited", "1"},
          {"channel_flag_maxfamilyclients_unlimited", "0"},
          {"channel_maxfamilyclients", "-1"}}},
        {{{"maxClients", "unlimited"}, {"maxFamilyClients", 3}},
         {{"channel_flag_maxclients_unlimited", "1"},
          {"channel_maxclients", "-1"},
          {"channel_flag_maxfamilyclients_inherited", "0"},
          {"channel_flag_maxfamilyclients_unlimited", "0"},
          {"channel_maxfamilyclients", "3"}}},
    };
    for (const auto& [form, properties] : cases) EXPECT_EQ(map_channel_properties(form), properties) << form;
    // What the server would take for no password at all.
    for (auto password : {"  ", "optional"}) EXPECT_FALSE(map_channel_properties({{"password", password}}));
}

}  // namespace
}  // namespace kq
