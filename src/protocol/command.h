#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kq {

// Sorts names by their length, and names of the same length by their letters. Comparing lengths is faster
// than comparing letters, and most names have different lengths.
struct ShorterName {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        return a.size() != b.size() ? a.size() < b.size() : a < b;
    }
};

// A record of the protocol: the names of properties, like "client_nickname", and their unescaped texts. This
// is a sorted map and not a hash table, like all maps whose keys come from a server. A hostile server could
// choose names that all collide in a hash table, and each look-up would take minutes.
using PropertyMap = std::map<std::string, std::string, ShorterName>;

// One entry of a command text. All entries of the text have the same name. If the text begins with a
// parameter like "cid=1" and not with a name, that whole word counts as the name.
struct Command {
    std::string name;
    PropertyMap params;
};

// Parameters in the order in which they are sent. The key "|" begins the next entry. If a value is empty,
// only the key is sent.
using Parameters = std::vector<std::pair<std::string, std::string>>;

// Reads one command text. Switches like "-uid" become keys without a value. In a list of people, the later
// entries inherit some properties from the first one: cfid, ctid, reasonid, reasonmsg, invokerid, invokername
// and invokeruid.
std::vector<Command> parse_commands(std::string_view text);

std::string build_command_text(std::string_view name, const Parameters& params,
                               const std::vector<std::string>& switches = {});

std::string escape_value(std::string_view value);
std::string unescape_value(std::string_view value);

// Why a client has changed its channel or left: the "reasonid" of a notification.
struct Reason {
    enum : std::int64_t {
        by_himself = 0,
        moved = 1,
        subscribed = 2,  // the client has not moved: the user has subscribed to its channel and now sees it
        timed_out = 3,
        kicked_from_channel = 4,
        kicked = 5,
        banned = 6,
        server_stopped = 7,
        left = 8,
        server_closed = 11,
    };
};

}  // namespace kq
