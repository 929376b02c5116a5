#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "features/info/channel_view.h"
#include "features/info/client_view.h"
#include "features/info/connection_view.h"
#include "session/properties.h"

namespace kq {
namespace {

TEST(Properties, AreReadAsFarAsTheyMakeSense) {
    struct Case {
        const char* text;
        std::int64_t integer;
        double number;
    };
    const Case cases[] = {{" 64", 64, 64}, {"64 slots", 64, 64},
                          {"+7", 7, 7},    {"-7.5\n", -7, -7.5},
                          {"1e2", 1, 100}, {"", 99, 99},
                          {"abc", 99, 99}, {"+-5", 99, 99},
                          {"--5", 99, 99}, {"99999999999999999999", 99, 1e20},
                          {"inf", 99, 99}, {"nan", 99, 99},
                          {"1e999", 1, 99}};
    for (auto& [text, integer, number] : cases) {
        EXPECT_EQ(integer_of({{"key", text}}, "key", 99), integer) << text;
        EXPECT_EQ(number_of({{"key", text}}, "key", 99), number) << text;
    }
    EXPECT_EQ(json_number(42).dump(), "42");
    EXPECT_EQ(json_number(-12.5).dump(), "-12.5");
    EXPECT_EQ(limit_of({}, "key"), "unlimited");
    EXPECT_EQ(limit_of({{"key", "0"}}, "key"), 0);
}

TEST(ChannelView, SumsUpAChannel) {
    Session session;
    session.channels.merge({{"cid", "5"}, {"channel_name", "Hall"}});
    for (auto clid : {"1", "2"}) session.clients.merge({{"clid", clid}, {"cid", "5"}});
    session.clients.merge({{"clid", "3"}, {"cid", "6"}});
    auto view = channel_view(session, 5);
    EXPECT_EQ(view["codec"], "Opus Voice (Qualität 6)");
    EXPECT_EQ(view["maxClients"], "unlimited");
    EXPECT_EQ(view["properties"], Json::array());
    EXPECT_EQ(view["currentClients"], 2);

    session.channels.merge({{"cid", "5"},
                            {"channel_codec", "7"},
                            {"channel_flag_default", "1"},
                            {"channel_flag_permanent", "0"},
                            {"channel_flag_password", "1"},
                            {"channel_codec_is_unencrypted", "0"},
                            {"channel_flag_maxclients_unlimited", "0"},
                            {"channel_maxclients", "20"},
                            {"channel_needed_talk_power", "1"}});
    view = channel_view(session, 5);
    EXPECT_EQ(view["codec"], "Codec 7 (Qualität 6)");
    EXPECT_EQ(view["maxClients"], 20);
    EXPECT_EQ(view["moderated"], true);
    EXPECT_EQ(view["properties"], (Json{"Standard", "Temporär", "Passwort", "Verschlüsselt"}));
    EXPECT_EQ(channel_view(session, 9), nullptr);
}

TEST(ChannelForm, OffersTheSiblingsAsTheyStand) {
    Session session;
    // The channels Hall (9), Yard (4) and Attic (7) are at the top level. Cellar (2) is below Hall.
    for (auto [cid, pid, order, name] : {std::tuple("7", "0", "4", "Attic"),
                                         {"9", "0", "0", "Hall"},
                                         {"4", "0", "9", "Yard"},
                                         {"2", "9", "0", "Cellar"}})
        session.channels.merge(
            {{"cid", cid}, {"pid", pid}, {"channel_order", order}, {"channel_name", name}});
    auto form = channel_form(session, *session.channels.find(4), nullptr);
    EXPECT_EQ(form["siblings"],
              (Json{{{"channelId", "ch-9"}, {"name", "Hall"}}, {{"channelId", "ch-7"}, {"name", "Attic"}}}));
    EXPECT_EQ(form["orderAfterChannelId"], "ch-9");
    EXPECT_EQ(form["channelType"], "temporary");
    EXPECT_EQ(form["maxFamilyClients"], "unlimited");
    EXPECT_EQ(form["neededPowers"], nullptr);
    EXPECT_EQ(form["description"], nullptr);
}

TEST(NeededPowers, ComeFromTheChannelsPermissions) {
    auto powers = read_needed_powers({{{"permsid", "i_ft_needed_file_upload_power"}, {"permvalue", "35"}},
                                      {{"permname", "i_channel_needed_join_power"}, {"value", "75"}},
                                      {{"permsid", "i_icon_id"}, {"permvalue", "9"}}});
    EXPECT_EQ(powers.size(), 11u);
    EXPECT_EQ(powers["upload"], 35);
    EXPECT_EQ(powers["join"], 75);
    EXPECT_EQ(powers["view"], 0);
}

TEST(ClientView, TellsWhatIsKnown) {
    Session session;
    session.own_clid = 7;
    session.channels.merge({{"cid", "1"}, {"channel_name", "Hall"}});
    session.server_groups.merge({{"sgid", "6"}, {"name", "Admin"}});
    session.clients.merge({{"clid", "7"}});
    auto view = client_view(session, 7, 1000, "");
    for (auto key : {"channelName", "country", "version", "onlineSince", "channelGroup"})
        EXPECT_EQ(view[key], "Unbekannt") << key;
    EXPECT_EQ(view["ping"], nullptr);
    EXPECT_EQ(view["isOwnClient"], true);
    for (auto key : {"databaseId", "platform", "lastConnectedAt", "forumAccount", "uniqueId", "avatarHash"})
        EXPECT_FALSE(view.contains(key)) << key;

    constexpr std::int64_t now = 1'000'000;
    session.clients.merge({{"clid", "7"},
                           {"cid", "1"},
                           {"connection_ping", "12.5"},
                           {"client_lastconnected", std::to_string(now - 90061)},
                           {"client_servergroups", ", 6 ,,9"},
                           {"client_channel_group_id", "12"},
                           {"client_ostforo_id", "5"},
                           {"client_ostforo_flags", "6"},
                           {"client_badges", "overwolf=0:fnm=3:Old_friend:.JPEG, 2 ,0:x,word,4::bmp"},
                           {"client_flag_avatar", " "}});
    view = client_view(session, 7, now, "https://forum.example.org");
    EXPECT_EQ(view["channelName"], "Hall");
    EXPECT_EQ(view["ping"], 13);
    EXPECT_EQ(view["onlineSince"], "1 Tag 1 Stunden 1 Minuten 1 Sekunden");
    EXPECT_EQ(view["serverGroups"], (Json{"Admin", "9"}));
    EXPECT_EQ(view["channelGroup"], "12");
    EXPECT_EQ(view["forumAccount"], "Talvori Forum #5 (Stuff) (Premium)");
    EXPECT_FALSE(view.contains("avatarHash"));
    std::vector<std::string> badges;
    for (auto& badge : view["badges"])
        badges.push_back(badge["name"].get<std::string>() + " " + badge["imageUrl"].get<std::string>());
    const std::string pictures = "https://forum.example.org/uploads/badges/badge-";
    EXPECT_THAT(badges,
                testing::ElementsAre("Old friend " + pictures + "3.jpg", "Badge 2 " + pictures + "2.png",
                                     "Badge 4 " + pictures + "4.png"));
    EXPECT_EQ(client_view(session, 8, now, ""), nullptr);

    std::string groups;
    for (int i = 0; i < 8000; ++i) groups += "6,";
    session.server_groups.merge({{"sgid", "6"}, {"name", std::string(16'000, 'x')}});
    session.clients.merge({{"clid", "7"}, {"client_servergroups", groups}});
    EXPECT_LT(client_view(session, 7, now, "").dump().size(), 100'000u) << "a server asks for little";
}

TEST(ConnectionView, MarksWhatNobodyHasTold) {
    PropertyMap connection{{"connection_ping", "-5"},
                           {"client_ping", "40"},
                           {"connection_client_ip", "192.0.2.7"},
                           {"connection_client_port", "9987"},
                           {"connection_server2client_packetloss_speech", "0.05"},
                           {"connection_client2server_packetloss_speech", "3"},
                           {"connection_server2client_packetloss_control", "1"},
                           {"connection_packets_sent_speech", "10"},
                           {"connection_packets_sent_keepalive", "5"}};
    auto view = client_connection_view(7, connection, {{"virtualserver_upload_quota", "0"}});
    EXPECT_EQ(view.size(), 17u);
    EXPECT_EQ(view["nickname"], "Client 7");
    EXPECT_EQ(view["pingMs"], 0);
    EXPECT_EQ(view["address"], "192.0.2.7:9987");
    EXPECT_EQ(view["speech"]["packetLossTotalPercent"], 4);
    EXPECT_EQ(view["control"]["packetLossIncomingPercent"], 100);
    EXPECT_EQ(view["control"]["packetLossTotalPercent"], -1);
    EXPECT_EQ(view["total"]["packetsSent"], 15);
    EXPECT_EQ(view["total"]["packetsReceived"], -1);
    EXPECT_EQ(view["downloadQuota"], "unlimited");
    EXPECT_EQ(view["uploadQuota"], 0);
    EXPECT_EQ(client_connection_view(7, {{"client_nickname", "Ann"}}, {}), nullptr);
}

}  // namespace
}  // namespace kq
