#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Lists that the server only stores, like the songs of playlists. One table says which commands read and
// change them. Other commands store their own lists here.
class Records {
  public:
    struct Answer {
        std::string_view name;  // the name of the event that carries the rows
        std::vector<PropertyMap> rows;
    };
    // Runs a command; none when no list has this command. `author` ("name", "uid", "cldbid", "time") signs
    // new records.
    std::optional<Answer> command(const std::vector<Command>& entries, const PropertyMap& author);

    std::map<std::string_view, std::vector<PropertyMap>> lists;
    int last_id = 0;  // every record gets a number of its own
};

}  // namespace kq
