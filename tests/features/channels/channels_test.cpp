/*
 * Sends page requests through the router and compares the commands that reach the server, the
 * replies, and what the session keeps afterwards. Within a test the steps build on each other:
 * `answer` sets what the server will say, and what was read or refused earlier decides what a
 * later form shows, so the steps cannot be reordered freely. Two plain tests then check, without a
 * server, how a form becomes channel properties and how a move of several channels becomes single
 * steps.
 */
#include "features/channels/channels.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "features/channels/channel_form.h"
#include "features/channels/channel_moves.h"
#include "session/properties.h"
#include "support/in_the_lobby.h"

namespace kq {
namespace {

// The base class supplies `registry` and `router`. `info` is initialised before the constructor
// body runs, so it is ready when the handlers are registered.
struct ChannelsTest : InTheLobby {
    const Info info{registry, ""};
    ChannelsTest() { add_channel_requests(router, info); }
};

TEST_F(ChannelsTest, RequestsBecomeCommands) {
    // An edit with nothing but the channel id sends no command. The view power is given as the
    // text "5" and leads to no `channeladdperm`, while the number 25 does. When a move names no
    // parent and no position, both are sent as 0. Without `subscribe`, the request for all
    // channels unsubscribes.
    const std::vector<Case> cases{
        {"connection:edit-channel",
         {{"channelId", "ch-2"}, {"topic", "Tea"}, {"neededPowers", {{"join", 25}, {"view", "5"}}}},
         {"channeledit cid=2 channel_topic=Tea",
          "channeladdperm cid=2 permsid=i_channel_needed_join_power permvalue=25 permnegated=0 permskip=0"}},
        {"connection:edit-channel", {{"channelId", "ch-2"}}, {}},
        {"connection:move-channel", {{"channelId", "ch-2"}}, {"channelmove cid=2 cpid=0 order=0"}},
        {"connection:move-channels",
         {{"channelIds", {"ch-2"}}, {"targetChannelId", "ch-1"}, {"mode", "into"}},
         {"channelmove cid=2 cpid=1 order=0"}},
        {"connection:subscribe-channel",
         {{"channelId", "ch-2"}, {"subscribe", true}},
         {"channelsubscribe cid=2"}},
        {"connection:subscribe-all-channels", Json::object(), {"channelunsubscribeall"}},
    };
    expect_commands(cases);
    EXPECT_EQ(ask("connection:get-channel-info", "ch-2")->at("topic"), "Tea");
    expect_commands({
        {"connection:create-channel", {{"name", "New"}}, {"channelcreate cpid=0 channel_name=New"}},
        {"connection:delete-channel", {{"channelId", "ch-7"}}, {"channeldelete cid=7 force=1"}},
    });
    expect_none_without_login(cases);
}

TEST_F(ChannelsTest, AFormNeverShowsNeededPowersThatWereNotRead) {
    auto powers = [&] {
        return ask("connection:get-channel-edit-details", {{"channelId", "ch-2"}, {"refresh", true}})
            ->at("neededPowers");
    };
    // Nothing has been read so far, so the refusal must give null. Zeros would look like real
    // powers, and saving the form could then overwrite the true ones.
    answer({{"channelpermlist", refusal(2568)}});
    EXPECT_EQ(powers(), nullptr);
    answer({{"channelpermlist", row({{"permsid", "i_channel_needed_join_power"}, {"permvalue", "5"}})}});
    EXPECT_EQ(powers()["join"], 5);
    // A refusal after a successful read keeps the last known value, here 5.
    answer({{"channelpermlist", refusal(2568)}});
    EXPECT_EQ(powers()["join"], 5);
    // Unlike 2568, the error 1281 counts as an answer: the channel has no such permissions. So the
    // stored 5 is replaced by 0.
    answer({{"channelpermlist", refusal(1281, "empty")}});
    EXPECT_EQ(powers()["join"], 0);

    // The channel itself is saved, and only the powers are refused. The second power is still
    // tried after the first one fails, so the error has a line for both.
    answer({{"channeladdperm", refusal(2568, "no right")}});
    EXPECT_EQ(
        ask("connection:edit-channel", {{"channelId", "ch-2"}, {"neededPowers", {{"join", 1}, {"view", 2}}}}),
        fail("Channel gespeichert, aber Needed Powers unvollständig:\n"
             "i_channel_needed_join_power: no right\ni_channel_needed_view_power: no right"));
    // Without `refresh`, the form shows what is stored. That is still 0 and not 1, because a
    // refused power must not be stored as if it had been set.
    EXPECT_EQ(ask("connection:get-channel-edit-details", {{"channelId", "ch-2"}})->at("neededPowers")["join"],
              0);
}

TEST_F(ChannelsTest, AFormTellsADescriptionThatMayNotBeReadFromAnEmptyOne) {
    auto description = [&] { return ask("connection:get-channel-edit-details", "ch-2")->at("description"); };
    // If both reads fail and no description is known yet, the whole request fails, because there
    // is nothing to show.
    answer({{"channelgetdescription", refusal(0, "silence")}, {"channelinfo", refusal(0, "silence")}});
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-2"), fail("silence"));
    answer({{"channelgetdescription", row({{"channel_description", "Long"}})}});
    EXPECT_EQ(description(), "Long");
    answer({{"channelgetdescription", row({{"cid", "2"}})}});
    EXPECT_EQ(description(), "Long") << "an answer without it says nothing of it";
    // A refusal drops the stored "Long". The form gets null, so it can tell "may not be read" from
    // "empty", while the plain channel info shows an empty text for the same state.
    answer({{"channelgetdescription", refusal(2568)}});
    EXPECT_EQ(description(), nullptr);
    EXPECT_EQ(ask("connection:get-channel-info", "ch-2")->at("description"), "");
    // The same row left "Long" in place before. Now the last read was refused, so a successful
    // answer without a description means an empty one.
    answer({{"channelgetdescription", row({{"cid", "2"}})}});
    EXPECT_EQ(description(), "");
    answer(
        {{"channelgetdescription", row({{"channel_description", "Long"}})}, {"channelinfo", refusal(2568)}});
    EXPECT_EQ(description(), "Long") << "one of the two answers will do";
    answer({});
    EXPECT_EQ(description(), "Long") << "no answer is not an empty description";
}

TEST_F(ChannelsTest, ReadsAChannelAnewAndKeepsItWhenTheServerRefuses) {
    answer({{"channelinfo", row({{"channel_topic", "Tea"}, {"channel_order", "9"}})},
            {"channelgetdescription", row({{"channel_description", "Long"}})}});
    auto view = ask("connection:refresh-channel-info", "ch-2");
    EXPECT_EQ(view->at("topic"), "Tea");
    EXPECT_EQ(view->at("description"), "Long");
    // The order 9 from `channelinfo` is not taken over. The session keeps the position that it
    // already had, although the topic from the same row is accepted.
    EXPECT_EQ(prop_text(*tab->session.channels.find(2), "channel_order"), "1");
    answer({{"channelinfo", refusal(2568)}});
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-2")->at("topic"), "Tea");
    // Channel 9 is not in the session, so there is no older data to fall back on, and the server's
    // error reaches the page.
    EXPECT_EQ(ask("connection:get-channel-edit-details", "ch-9").error().server_code, 2568);
    // the server reports "nothing has changed" as an error, but the program must treat it as a success
    answer({{"channeledit", refusal(1283)}});
    EXPECT_EQ(ask("connection:edit-channel", {{"channelId", "ch-2"}, {"topic", "Milk"}}), nullptr);
}

TEST(ChannelForm, BecomesChannelProperties) {
    struct Case {
        Json form;
        Parameters properties;
    };
    // Values of the wrong type are mostly left out: null, the text "25" as a limit, or 1 instead
    // of true. A topic that is a number becomes an empty text, though, and an icon id of 12.0
    // becomes 0. Limits always set their flags together with the number: "unlimited" and
    // "inherited" send -1, and a real number clears the flags.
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
    // The server would treat each of these passwords as "no password", so the program refuses them.
    for (auto password : {"  ", "optional"}) EXPECT_FALSE(map_channel_properties({{"password", password}}));
}

TEST(ChannelMoves, KeepTheMovedOnesTogether) {
    // The channels 1 to 5 are at the top level, 6 and 7 are below 2, and 8 is below 7.
    RecordList channels("cid");
    // The third number is the channel directly above on the same level, and 0 means the first
    // place: {7, 2, 6} puts channel 7 below 2 and after 6. Only the first entry names
    // `std::tuple`, because the others are converted to its type.
    for (auto [cid, pid, order] :
         {std::tuple(1, 0, 0), {2, 0, 1}, {3, 0, 2}, {4, 0, 3}, {5, 0, 4}, {6, 2, 0}, {7, 2, 6}, {8, 7, 0}})
        channels.merge({{"cid", std::to_string(cid)},
                        {"pid", std::to_string(pid)},
                        {"channel_order", std::to_string(order)}});
    struct Case {
        std::vector<std::string> ids;
        const char *target, *mode;
        std::vector<ChannelMove> moves;
    };
    // A move is {channel, new parent, channel above}. Unknown texts, repeated ids and the target
    // itself are dropped. Each further channel is placed after the one moved before it, so 1 and 5
    // after 3 become {1, 0, 3} and {5, 0, 1}. "before" takes the place above the target: channel 7
    // follows 6, so 5 gets the order 6. If the channels above the target are moved too, they are
    // skipped, which is why the last case starts after 1.
    const Case cases[] = {
        {{"ch-4", "x", "ch-4", "ch-1"}, "ch-1", "after", {{4, 0, 1}}},
        {{"ch-1", "ch-5"}, "ch-3", "after", {{1, 0, 3}, {5, 0, 1}}},
        {{"ch-5"}, "ch-7", "before", {{5, 2, 6}}},
        {{"ch-5", "ch-1"}, "ch-2", "into", {{5, 2, 0}, {1, 2, 5}}},
        // channel 6 moves together with its parent, channel 2
        {{"ch-6", "ch-2"}, "ch-4", "after", {{2, 0, 4}}},
        {{"ch-2"}, "ch-8", "into", {}},  // a channel cannot move below itself
        // the channels 2 and 3 are already above channel 4, so they only swap their places
        {{"ch-3", "ch-2"}, "ch-4", "before", {{3, 0, 1}, {2, 0, 3}}},
    };
    for (auto& [ids, target, mode, moves] : cases)
        EXPECT_EQ(plan_channel_moves(channels, ids, target, mode), moves) << target << " " << mode;
    // The target is checked even when there is nothing to move. A text without the "ch-" prefix is
    // invalid, while "ch-99" is well formed but names no channel.
    EXPECT_EQ(plan_channel_moves(channels, {}, "99", ""), fail("Ungültiger Ziel-Channel"));
    EXPECT_EQ(plan_channel_moves(channels, {}, "ch-99", ""), fail("Ziel-Channel nicht gefunden"));
}

}  // namespace
}  // namespace kq
