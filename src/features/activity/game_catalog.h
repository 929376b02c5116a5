#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/json.h"

namespace kq {

// Finds the game to which a program belongs. The program is recognised by the end of its path.
class GameCatalog {
  public:
    GameCatalog() = default;
    // Creates the catalog from a list of {"n": name, "x": [file or end of a path, ...]}.
    explicit GameCatalog(const Json& games);

    // Returns the game to which the program `path` belongs; "" = not in the catalog. `path` must be in lower
    // case, with slashes. If several entries match the end of the path, the longest one wins.
    std::string_view find(std::string_view path) const;
    std::size_t size() const { return by_file.size(); }

  private:
    struct Program {
        std::string path;
        std::string game;
    };
    std::unordered_map<std::string, std::vector<Program>> by_file;
};

// Reads the list for `GameCatalog` from the answer of the games service. Fails if the list is too short to be
// right.
Result<Json> read_detectable_games(const Json& answer);

// Whether a stored catalog can still be used: it can for a week after its download.
bool is_fresh_catalog(std::int64_t fetched_at, std::int64_t now);  // Unix milliseconds

}  // namespace kq
