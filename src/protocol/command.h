#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kq {

// Short names first: most differ in their length, which is compared faster than their letters.
struct ShorterName {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        return a.size() != b.size() ? a.size() < b.size() : a < b;
    }
};

// One record of the protocol: property names ("client_nickname") and their texts, unescaped. Everything that
// is looked up by names or numbers from a server is in a sorted map, not in a hash table: a hostile server
// could choose names that all collide, and each lookup would take minutes.
using PropertyMap = std::map<std::string, std::string, ShorterName>;

// One entry of a command text. All entries of a text get its name. If the text begins with a parameter
// instead of a name, the whole first word ("cid=1") is taken for the name.
struct Command {
    std::string name;
    PropertyMap params;
};

// Parameters in the order in which they are sent. The key "|" starts the next entry; an empty value stands
// for the key alone.
using Parameters = std::vector<std::pair<std::string, std::string>>;

// Reads one command text; switch words ("-uid") become keys without value. Later entries about people inherit
// who did what to whom (cfid, ctid, reasonid, reasonmsg, invokerid, invokername, invokeruid) from the first
// entry.
std::vector<Command> parse_commands(std::string_view text);

std::string build_command_text(std::string_view name, const Parameters& params,
                               const std::vector<std::string>& switches = {});

std::string escape_value(std::string_view value);
std::string unescape_value(std::string_view value);

// Why a client was moved or went away: the "reasonid" of a notification.
struct Reason {
    enum : std::int64_t {
        by_himself = 0,
        moved = 1,
        subscribed = 2,  // they were there all the time, and the user sees them only now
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
