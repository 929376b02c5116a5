#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Lists that a server only keeps, like the songs of playlists. One table tells which commands read and change
// them. Other commands keep here what they know.
class Records {
  public:
    struct Answer {
        std::string_view name;  // of the rows
        std::vector<PropertyMap> rows;
    };
    // Carries out a command; none when it belongs to no list. `author` ("name", "uid",
    // "cldbid", "time") signs new records.
    std::optional<Answer> command(const std::vector<Command>& entries, const PropertyMap& author);

    std::map<std::string_view, std::vector<PropertyMap>> lists;
    int last_id = 0;  // no two records have the same
};

}  // namespace kq
