/*
 * Turns a list of windows into at most one activity and writes that activity as JSON text.
 * detect_activity goes through the windows in the given order and takes the first one for which
 * game_of names a game; it looks for music only if there is none. game_of asks the built-in table
 * first, then the catalog, and last derives a name from the folder. Programs and folders are
 * compared in lower case and with slashes, because the tables here are written that way. No state
 * is kept between calls.
 */
#include "features/activity/detection.h"

#include <algorithm>
#include <span>

#include "base/text.h"

namespace kq {
namespace {

// `program` must be in lower case, since game_of compares it for equality with the result of
// program_name. A game with several programs needs an entry for each, like "r5apex" and
// "r5apex_dx12".
struct KnownGame {
    std::string_view program;  // without ".exe"
    std::string_view name;
};
constexpr KnownGame known_games[] = {
    {"cs2", "Counter-Strike 2"},
    {"csgo", "Counter-Strike: Global Offensive"},
    {"dota2", "Dota 2"},
    {"league of legends", "League of Legends"},
    {"valorant-win64-shipping", "VALORANT"},
    {"fortniteclient-win64-shipping", "Fortnite"},
    {"r5apex", "Apex Legends"},
    {"r5apex_dx12", "Apex Legends"},
    {"gta5", "Grand Theft Auto V"},
    {"gta5_enhanced", "Grand Theft Auto V"},
    {"rocketleague", "Rocket League"},
    {"overwatch", "Overwatch 2"},
    {"minecraft.windows", "Minecraft"},
    {"eldenring", "ELDEN RING"},
    {"rustclient", "Rust"},
    {"destiny2", "Destiny 2"},
    {"wow", "World of Warcraft"},
    {"wowclassic", "World of Warcraft Classic"},
    {"hearthstone", "Hearthstone"},
    {"diablo iv", "Diablo IV"},
    {"cod", "Call of Duty"},
    {"pubg", "PUBG: BATTLEGROUNDS"},
    {"tslgame", "PUBG: BATTLEGROUNDS"},
    {"escapefromtarkov", "Escape from Tarkov"},
    {"rainbowsix", "Rainbow Six Siege"},
    {"rainbowsix_vulkan", "Rainbow Six Siege"},
    {"fifa23", "EA SPORTS FC"},
    {"fc24", "EA SPORTS FC 24"},
    {"fc25", "EA SPORTS FC 25"},
    {"factorio", "Factorio"},
    {"terraria", "Terraria"},
    {"stardew valley", "Stardew Valley"},
    {"palworld-win64-shipping", "Palworld"},
    {"helldivers2", "HELLDIVERS 2"},
    {"deadlock", "Deadlock"},
    {"marvel-win64-shipping", "Marvel Rivals"},
    {"openomsi", "openOMSI"},
    {"omsi", "OMSI 2"},
};

// Programs that come with games, but are no games. The name of such a program contains one of these texts.
constexpr std::string_view helpers[] = {
    "unitycrashhandler", "crashreport", "crashhandler", "launcher", "setup", "unins",
    "easyanticheat",     "battleye",    "redist",       "updater"};

// Folders in which each game has its own subfolder.
constexpr std::string_view libraries[] = {
    "/steamapps/common/", "/epic games/",       "/riot games/", "/ubisoft game launcher/games/",
    "/ea games/",         "/gog galaxy/games/", "/xboxgames/",  "/battle.net/games/",
    "/heroic/",           "/lutris/games/"};

// Folders that lie beside the folders of games, but contain no game.
constexpr std::string_view shared_folders[] = {"riot client",
                                               "launcher",
                                               "epic online services",
                                               "steamworks shared",
                                               "steam controller configs",
                                               "steamvr",
                                               "directx",
                                               "vcredist",
                                               "proton",
                                               "steam linux runtime",
                                               "wallpaper_engine",
                                               "wallpaper engine"};

// The comparison is case-sensitive, so callers pass a text that is already in lower case.
bool contains_any(std::string_view text, std::span<const std::string_view> fragments) {
    return std::ranges::any_of(fragments, [&](auto fragment) { return text.contains(fragment); });
}

std::string with_slashes(std::string path) {
    std::ranges::replace(path, '\\', '/');
    return path;
}

// "C:\Games\Foo\FooGame.EXE" gives "foogame".
std::string program_name(std::string_view path) {
    // The path must have gone through with_slashes before. Without any slash, rfind returns npos,
    // and npos + 1 is 0, so the whole text counts as the name.
    auto name = lower(path.substr(path.rfind('/') + 1));
    if (name.ends_with(".exe")) name.resize(name.size() - 4);
    return name;
}

// "Half_Life..2" gives "Half Life 2".
std::string game_of_folder(std::string folder) {
    // "Half_Life..2" first becomes "Half Life  2". The split then yields an empty word between the
    // two spaces, which the loop drops, so single spaces remain.
    std::ranges::replace_if(folder, [](char c) { return c == '.' || c == '_'; }, ' ');
    std::string name;
    for (auto word : split(folder, ' '))
        if (word = trim(word); !word.empty()) name.append(name.empty() ? "" : " ").append(word);
    return name;
}

std::string game_in_library(const std::string& path) {
    // The search runs in the lowered copy, but the name is cut from `path`, so it keeps its
    // capitals: "D:/SteamApps/common/Foo_Bar/foo.exe" gives "Foo Bar".
    auto lowered = ascii_lower(path);  // has the same length as `path`
    for (auto library : libraries) {
        auto start = lowered.find(library);
        if (start == lowered.npos) continue;
        auto rest = std::string_view(path).substr(start + library.size());
        auto folder = trim(rest.substr(0, rest.find('/')));
        // Without a further slash, the program lies directly in the library folder and `rest` is
        // just its file name, which must not become a game. The other libraries are still tried.
        if (folder.empty() || !rest.contains('/')) continue;
        // A shared folder ends the search with no game. Parts of names suffice, so "Proton 9.0" is
        // skipped because of "proton".
        return contains_any(lower(folder), shared_folders) ? "" : game_of_folder(std::string(folder));
    }
    return "";
}

// The game that a window belongs to; "" = none.
std::string game_of(const DesktopWindow& window, const GameCatalog& catalog) {
    auto title = trim(window.title);
    // A window without a title never counts as a game, whatever its program is.
    if (title.empty()) return "";
    auto path = with_slashes(window.program);
    auto program = program_name(path);
    auto known = std::ranges::find(known_games, program, &KnownGame::program);
    if (known != std::end(known_games)) return std::string(known->name);
    // Many programs run under Java, so here the program's name proves nothing and the title has to
    // decide.
    if ((program == "java" || program == "javaw") && title.starts_with("Minecraft")) return "Minecraft";
    // GameCatalog::find requires lower case and slashes; `path` already has the slashes. The
    // result is copied into a string because the view points into the catalog.
    if (auto game = catalog.find(lower(path)); !game.empty()) return std::string(game);
    // The helper check guards only the guess from the folder. Without it, a crash reporter in a
    // game's folder would be shown as that game.
    return contains_any(program, helpers) ? "" : game_in_library(path);
}

// While music plays, the window title has the artist and the song. Otherwise it has only the player's name.
bool plays_music(const DesktopWindow& window) {
    auto title = trim(window.title);
    // "Artist - Song" passes, while "Spotify Premium" fails because it has no " - ".
    return program_name(with_slashes(window.program)) == "spotify" && title.contains(" - ") &&
           !lower(title).starts_with("spotify");
}

}  // namespace

ActivitySettings read_activity_settings(const Json& settings) {
    auto activity = member(settings, "activity");
    // Sharing is on by default: without an "activity" entry, all three switches are true.
    auto wants = [&](std::string_view key) { return !activity || flag_at(*activity, key, true); };
    return {.share = wants("share"), .games = wants("games"), .music = wants("music")};
}

std::optional<Activity> detect_activity(const std::vector<DesktopWindow>& windows,
                                        const ActivitySettings& wanted, const GameCatalog& catalog) {
    // This switch overrides the other two, so nothing is looked at when it is off.
    if (!wanted.share) return {};
    if (wanted.games)
        for (auto& window : windows)
            if (auto game = game_of(window, catalog); !game.empty()) return Activity{"game", game, ""};
    // Reached only if no game was found, so a running game hides the music.
    if (wanted.music)
        if (auto player = std::ranges::find_if(windows, plays_music); player != windows.end())
            return Activity{"music", "Spotify", std::string(trim(player->title))};
    return {};
}

std::string build_activity_meta(const std::optional<Activity>& activity) {
    if (!activity) return "";
    // The name and the details are cut to 80 characters each, which bounds the length of a text
    // that window titles can influence.
    return json_text({{"tlvAct",
                       {{"k", activity->kind},
                        {"n", first_characters(activity->name, 80)},
                        {"d", first_characters(activity->details, 80)}}}});
}

}  // namespace kq
