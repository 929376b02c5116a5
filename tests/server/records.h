#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Stores lists that clients read and change, but that the server itself does not use, like the songs of
// playlists. A table in records.cpp defines the commands for these lists. Some other commands store their
// lists here, too, and use `lists` directly.
class Records {
  public:
    struct Answer {
        std::string_view name;  // the event that answers the command; "" = none
        std::vector<PropertyMap> rows;
    };
    // Runs a command that reads or changes a list. Returns nullopt for all other commands. `author` contains
    // data about the client that has sent the command: "name", "uid", "cldbid" and "time". New records store
    // these data.
    std::optional<Answer> command(const std::vector<Command>& entries, const PropertyMap& author);

    std::map<std::string_view, std::vector<PropertyMap>> lists;
    int last_id = 0;  // the newest id that a record has got
};

}  // namespace kq
