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

// One record of the protocol: property name ("client_nickname") to its text, unescaped. Sorted, as is all
// that is found by names or numbers of a server: it could choose them so that a hash table takes minutes.
using PropertyMap = std::map<std::string, std::string, ShorterName>;

// One entry of a command text. A text with several entries gives one Command each, all with its name. A line
// that begins with a parameter has no name of its own: the whole first word ("cid=1") then stands in its
// place.
struct Command {
    std::string name;
    PropertyMap params;
};

// Parameters in the order in which they are sent. The key "|" starts the next entry; an empty value stands
// for the key alone.
using Parameters = std::vector<std::pair<std::string, std::string>>;

// Reads one command text; switch words ("-uid") become keys without value. Entries after the first inherit
// who did what to whom (cfid, ctid, reasonid, reasonmsg, invokerid, invokername, invokeruid) from it.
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
        subscribed = 2,  // he was there all the time, and we see him now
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
