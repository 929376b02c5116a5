#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Lists that a server only keeps: bans, complaints, privilege keys, offline messages
// and so on. One table tells which commands read and change them.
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

  private:
    int last_id = 0;
};

}  // namespace kq
