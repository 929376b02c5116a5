/*
 * Checks how command lines are written and read, mostly through parse_commands. A | separates the
 * entries of a line, and each entry becomes a command with a name and a map of parameters. The
 * tests cover escapes, what later entries take over from the first, and the limits for very large
 * input.
 */
#include "protocol/command.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::Pair;
using testing::UnorderedElementsAre;

TEST(Command, ValuesSurviveTheWire) {
    std::string value = "a b/c|d\\s\\ \a\b\t\n\v\f\r=Grüße-";
    // The "|" parameter starts a second entry, so "msg" can occur twice. The options come last,
    // and the parser returns them as parameters of that entry with their "-".
    auto text = build_command_text("sendtextmessage",
                                   {{"msg", value}, {"empty", ""}, {"|", ""}, {"msg", "2"}}, {"uid", "away"});
    EXPECT_EQ(text, "sendtextmessage msg=" + escape_value(value) + " empty|msg=2 -uid -away");
    auto commands = parse_commands(text);
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[0].name, "sendtextmessage");
    EXPECT_THAT(commands[0].params, UnorderedElementsAre(Pair("msg", value), Pair("empty", "")));
    EXPECT_THAT(commands[1].params,
                UnorderedElementsAre(Pair("msg", "2"), Pair("-uid", ""), Pair("-away", "")));
}

TEST(Command, UnknownEscapesStay) {
    EXPECT_EQ(unescape_value(R"(a\qb\\s\)"), R"(a\qb\s\)");
    EXPECT_EQ(unescape_value(R"(\q\s)"), R"(\q )");
}

TEST(Command, LaterEntriesInheritWhoDidWhat) {
    auto commands = parse_commands(
        "notifyclientmoved clid=1 ctid=7 reasonid=1 invokername=Ann reasonmsg x=1|clid=2||clid=3 ctid=8");
    // The empty entry between the two | gives no command. The second entry takes over ctid,
    // reasonid and invokername, but not reasonmsg or x; the third keeps its own ctid.
    ASSERT_EQ(commands.size(), 3u);
    EXPECT_THAT(commands[1].params, UnorderedElementsAre(Pair("clid", "2"), Pair("ctid", "7"),
                                                         Pair("reasonid", "1"), Pair("invokername", "Ann")));
    EXPECT_EQ(commands[2].params["ctid"], "8");

    // Only the first ban of this list names its author. The program must not use that author for the other
    // bans.
    commands = parse_commands("notifybanlist banid=1 invokername=Ann|banid=2");
    EXPECT_THAT(commands[1].params, UnorderedElementsAre(Pair("banid", "2")));
}

TEST(Command, ALongFirstEntryIsNotCopiedWithoutEnd) {
    std::string entries;
    for (int i = 0; i < 500; ++i) entries += "|clid=1";
    // One start has a parameter of 1 MiB, the other a name of that size. A copy for each of the
    // 500 entries would need about 500 MiB, so the parser has to stop early.
    for (std::string start : {"notifyclientleftview reasonmsg=", "name"})
        EXPECT_LT(parse_commands(start + std::string(1 << 20, 'x') + entries).size(), 50u) << start;
}

TEST(Command, AnEntryHasAnEnd) {
    std::string text = "notifyclientupdated";
    for (int i = 0; i < 5'000; ++i) text += " p" + std::to_string(i);
    auto commands = parse_commands(text + "|clid=7");
    ASSERT_EQ(commands.size(), 2u);
    // Parameters after the first 1000 are dropped, but the next entry is still read.
    EXPECT_EQ(commands[0].params.size(), 1'000u);
    EXPECT_EQ(commands[1].params["clid"], "7");
}

TEST(Command, ALineWithoutNameBeginsWithItsFirstParameter) {
    auto commands = parse_commands("cid=1 channel_name=Lobby|cid=2 channel_name=Chess");
    ASSERT_EQ(commands.size(), 2u);
    // The first word is taken as the name, whatever it looks like. So cid=1 is missing from the
    // parameters of the first entry, while cid=2 is a normal parameter of the second.
    EXPECT_EQ(commands[1].name, "cid=1");
    EXPECT_THAT(commands[0].params, UnorderedElementsAre(Pair("channel_name", "Lobby")));
    EXPECT_THAT(commands[1].params, UnorderedElementsAre(Pair("cid", "2"), Pair("channel_name", "Chess")));
    EXPECT_TRUE(parse_commands("").empty());
}

}  // namespace
}  // namespace kq
