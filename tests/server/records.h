#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Stores lists that the server does not use itself, like the songs of playlists. A table tells which commands
// read and change these lists. Other commands also store their lists here.
class Records {
  public:
    struct Answer {
        std::string_view name;  // the event that contains the rows
        std::vector<PropertyMap> rows;
    };
    // Runs a command. Returns nullopt if the command belongs to no list. New records get the data of `author`
    // ("name", "uid", "cldbid", "time").
    std::optional<Answer> command(const std::vector<Command>& entries, const PropertyMap& author);

    std::map<std::string_view, std::vector<PropertyMap>> lists;
    int last_id = 0;  // each record has its own id
};

}  // namespace kq
