/*
 * Builds and searches an index from program files to games. read_detectable_games reduces the
 * service's answer to a compact list with "n" for the name and "x" for the programs, and the
 * constructor of GameCatalog reads that same form. The index is keyed by file name, so a search
 * compares paths only among programs with the same file name.
 */
#include "features/activity/game_catalog.h"

#include <algorithm>

#include "base/text.h"

namespace kq {
namespace {

std::string file_name(std::string_view path) {
    return std::string(path.substr(path.rfind('/') + 1));
}

// Converts a game from the service's list for `GameCatalog`. Returns null if the list names no program by
// which the game could be recognised.
Json detectable_game(const Json& application) {
    auto name = optional_text_at(application, "name");
    auto programs = member(application, "executables");
    // Entries of an unexpected shape are skipped one by one and do not make the whole list fail.
    if (!name || !programs || !programs->is_array()) return nullptr;
    Json usable = Json::array();
    for (auto& program : *programs) {
        auto system = text_at(program, "os");
        auto file = optional_text_at(program, "name");
        if ((system == "win32" || system == "linux") && !flag_at(program, "is_launcher") && file &&
            !file->starts_with('>'))
            usable.push_back(lower(*file));
    }
    return usable.empty() ? Json() : Json{{"n", *name}, {"x", usable}};
}

}  // namespace

GameCatalog::GameCatalog(const Json& games) {
    for (auto& game : games) {
        auto name = trimmed_text_at(game, "n");
        if (name.empty()) continue;
        for (auto& program : texts_at(game, "x")) {
            auto path = lower(trim(program));
            // The stored paths get the same form that `find` demands of its argument; otherwise
            // equal paths would not match.
            std::ranges::replace(path, '\\', '/');
            if (auto file = file_name(path); !file.empty()) by_file[file].push_back({path, name});
        }
    }
}

std::string_view GameCatalog::find(std::string_view path) const {
    const Program* best = nullptr;
    // The slash in front makes sure that whole folder names match: "bin/game.exe" fits
    // "c:/foo/bin/game.exe", but not "c:/foo/mybin/game.exe". Of two equally long matches, the
    // earlier entry stays.
    if (auto programs = by_file.find(file_name(path)); programs != by_file.end())
        for (auto& program : programs->second)
            if ((path == program.path || path.ends_with("/" + program.path)) &&
                (!best || program.path.size() > best->path.size()))
                best = &program;
    return best ? std::string_view(best->game) : "";
}

Result<Json> read_detectable_games(const Json& answer) {
    constexpr std::size_t fewest = 100;
    Json games = Json::array();
    if (answer.is_array())
        for (auto& application : answer)
            if (Json game = detectable_game(application); !game.is_null()) games.push_back(std::move(game));
    // An answer that is no array leaves `games` empty and fails here too. Only usable games count:
    // 99 fail, 100 pass.
    if (games.size() < fewest) return fail("Liste zu kurz");
    return games;
}

bool is_fresh_catalog(std::int64_t fetched_at, std::int64_t now) {
    constexpr std::int64_t week = 604'800'000;
    // A download time in the future, as after the clock was set back, counts as fresh. At exactly
    // 604,800,000 milliseconds, which is seven days, the catalog is no longer fresh.
    return now < fetched_at || now - fetched_at < week;
}

}  // namespace kq
