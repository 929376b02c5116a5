/*
 * Checks how an activity is found, sent as text and read back, and how a long list of games is
 * reduced. Detection takes a list of windows, the user's sharing choices and a catalog, and yields
 * one activity or none. The text form uses short keys, and parsing turns them into longer ones.
 * The reduced list has the same shape as the catalog that the detection tests use.
 */
#include "features/activity/detection.h"

#include <gmock/gmock.h>

#include "session/client_kind.h"

namespace kq {
namespace {

// Two games list game.exe, so the order of the entries counts: the earlier one wins. The blank
// name, the missing name, the missing programs, the 7 and the bare 5 must be skipped without
// spoiling the entries beside them.
const GameCatalog catalog(Json::parse(R"([
    {"n": " First Game ", "x": ["game.exe", 7]},
    {"n": "Second Game", "x": ["bin\\win64\\Game.exe"]},
    {"n": "Third Game", "x": ["game.exe", "gamelauncher.exe", "tools/"]},
    {"n": " ", "x": ["steam.exe"]},
    {"x": ["steam.exe"]}, {"n": "Nothing"}, 5])"));

TEST(Activity, IsKnownByTheProgramOfAWindow) {
    struct Case {
        DesktopWindow window;
        std::string activity;  // the name of the game or of the song
    };
    // The more exact path wins: bin\win64\game.exe gives Second Game, although First Game comes
    // earlier with game.exe. Case and the direction of slashes do not matter. A match must start
    // at a path separator, so mygame.exe finds nothing.
    const Case cases[] = {
        {{R"(D:\anywhere\CS2.EXE)", "x"}, "Counter-Strike 2"},
        {{"/home/ann/factorio/bin/x64/factorio", "Factorio 2.0"}, "Factorio"},
        {{"/home/ann/factorio/bin/x64/factorio", " \t"}, ""},
        {{"/usr/lib/jvm/17/bin/java", "  Minecraft 1.21.1"}, "Minecraft"},
        {{"/usr/lib/jvm/17/bin/java", "minecraft launcher"}, ""},

        {{R"(C:\X\bin\win64\game.exe)", "x"}, "Second Game"},
        {{"/y/game.exe", "x"}, "First Game"},
        {{"/y/mygame.exe", "x"}, ""},
        {{"/y/gamelauncher.exe", "x"}, "Third Game"},
        {{"/y/steam.exe", "x"}, ""},

        {{R"(D:\SteamLibrary\SteamApps\Common\Some_Game..Name\bin\run.exe)", "x"}, "Some Game Name"},
        {{"/home/İda/.steam/steamapps/common/Größe/run", "x"}, "Größe"},
        {{"/steamapps/common/run.exe", "x"}, ""},
        {{"/steamapps/common/Steamworks Shared/run.exe", "x"}, ""},
        {{"/steamapps/common/Foo/UnityCrashHandler64.exe", "x"}, ""},
        {{"/steamapps/common/._/run.exe", "x"}, ""},
        {{"/usr/bin/editor", "/steamapps/common/Foo/readme.txt"}, ""},

        {{"/opt/spotify/spotify", " Artist - Track "}, "Artist - Track"},
        {{"/opt/spotify/spotify", "spotify free - x"}, ""},
        {{"/opt/spotify/spotify", "Artist"}, ""},
        {{"/usr/bin/browser", "Artist - Track"}, ""},
    };
    for (auto& [window, expected] : cases) {
        auto found = detect_activity({window}, {}, catalog);
        // A song stands in the details and a game leaves them empty, so this picks the text that
        // the case names. No activity counts as empty text.
        EXPECT_EQ(found ? found->details.empty() ? found->name : found->details : "", expected)
            << window.program;
    }
    EXPECT_EQ(detect_activity({{"/y/cs2", "x"}}, {}, {})->name, "Counter-Strike 2") << "without a catalog";
}

TEST(Activity, IsTheTopmostGameOrElseMusicAsFarAsTheUserShares) {
    // The list starts with the topmost window. Music lies on top here, and the game behind it
    // still goes first.
    const std::vector<DesktopWindow> windows{
        {"/opt/spotify/spotify", "Artist - Track"}, {"/x/factorio", "x"}, {"/x/terraria", "x"}};
    const Activity game{"game", "Factorio", ""}, music{"music", "Spotify", "Artist - Track"};
    EXPECT_EQ(detect_activity(windows, {}, {}), game);
    EXPECT_EQ(detect_activity(windows, {.games = false}, {}), music);
    EXPECT_EQ(detect_activity(windows, {.games = false, .music = false}, {}), std::nullopt);
    EXPECT_EQ(detect_activity(windows, {.share = false}, {}), std::nullopt);
}

TEST(Activity, ArrivesAsItWasSentWithALongTitleCut) {
    EXPECT_EQ(build_activity_meta({}), "");
    EXPECT_EQ(build_activity_meta(Activity{"game", "Chess", ""}),
              R"({"tlvAct":{"d":"","k":"game","n":"Chess"}})");
    std::string title, cut;
    // Each é takes two bytes in UTF-8, so the 80 that remain are 160 bytes: the limit counts
    // characters, not bytes.
    for (int i = 0; i < 100; ++i) (i < 80 ? cut : title) += "é";
    EXPECT_EQ(parse_activity_meta(build_activity_meta(Activity{"music", "Spotify", cut + title})),
              (Json{{"kind", "music"}, {"name", "Spotify"}, {"detail", cut}}));
}

TEST(DetectableGames, AreThoseWithAProgramForThisComputer) {
    Json answer = Json::array();
    auto add = [&](Json name, Json programs) {
        answer.push_back({{"name", std::move(name)}, {"executables", std::move(programs)}});
    };
    add("Chess", {{{"os", "win32"}, {"name", "Bin/Chess.EXE"}},
                  {{"os", "linux"}, {"name", "chess"}, {"is_launcher", false}},
                  {{"os", "darwin"}, {"name", "chess.app"}},
                  {{"os", "linux"}, {"name", "starter"}, {"is_launcher", true}},
                  {{"os", "win32"}, {"name", ">chess.exe"}},
                  {{"os", "win32"}}});
    // The name of the system is compared with its case, so this game drops out.
    add("Go", {{{"os", "Win32"}, {"name", "go.exe"}}});
    add(5, {{{"os", "win32"}, {"name", "five.exe"}}});
    add("Nothing", nullptr);
    // Together with Chess these are 99 usable games, one fewer than needed. The later "Last" makes
    // it 100.
    for (int i = 0; i < 98; ++i) add("Game", {{{"os", "win32"}, {"name", "game.exe"}}});
    EXPECT_EQ(read_detectable_games(answer), fail("Liste zu kurz"));
    EXPECT_EQ(read_detectable_games({{"message", "not now"}}), fail("Liste zu kurz"));
    add("Last", {{{"os", "win32"}, {"name", "last.exe"}}});
    auto games = read_detectable_games(answer).value();
    EXPECT_EQ(games.size(), 100u);
    EXPECT_EQ(games[0], Json::parse(R"({"n": "Chess", "x": ["bin/chess.exe", "chess"]})"));
}

}  // namespace
}  // namespace kq
