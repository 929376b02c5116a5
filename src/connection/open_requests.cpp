#include "connection/open_requests.h"

#include "base/numbers.h"
#include "session/properties.h"

namespace kq {
namespace {

constexpr std::string_view code_prefix = "kq-";
constexpr std::size_t most_rows = 200'000;  // of one answer
// If more requests than this are open, the program forgets those whose callers no longer wait for the answer.
constexpr std::size_t most_open = 2000;

// Each request has a number, which the server repeats in the "return_code" of its answer. Returns this
// number, or 0 if the line has no such code.
std::uint64_t request_number(const PropertyMap& params) {
    auto code = prop_text(params, "return_code");
    if (!code.starts_with(code_prefix)) return 0;
    return parse_integer<std::uint64_t>(code.substr(code_prefix.size())).value_or(0);
}

// Commands whose answers have another name: pairs of a command and the name of an answer.
constexpr std::pair<std::string_view, std::string_view> other_names[] = {
    {"channelgetdescription", "channeldescription"},
    {"channelgetdescription", "notifychanneldescription"},
    {"channelgetdescription", "notifychanneldescriptionchanged"},
    {"clientgetdbidfromuid", "notifyclientdbidfromuid"},
    {"clientgetnamefromuid", "notifyclientnamefromuid"},
    {"getconnectioninfo", "notifyconnectioninfo"},
    {"messageget", "notifymessage"},
    {"playlistcreate", "notifyplaylistcreated"},
    {"querycreate", "notifyquerycreated"},
    {"serverrequestconnectioninfo", "notifyserverconnectioninfo"},
    {"servergetvariables", "notifyserveredited"},
    {"servergetvariables", "notifyserverupdated"},
    {"tokenactionlist", "notifytokenactions"},
};

bool answers(std::string_view name, std::string_view command) {
    return name == command || (name.starts_with("notify") && name.substr(6) == command) ||
           std::ranges::count(other_names, std::pair(command, name));
}

}  // namespace

std::string OpenRequests::add(Request request, Answered answered) {
    auto number = ++last_number;
    auto first_entry_end = std::ranges::find(request.params, "|", &Parameters::value_type::first);
    request.params.emplace(first_entry_end, "return_code", std::string(code_prefix) + std::to_string(number));
    auto text = build_command_text(request.command, request.params, request.switches);
    requests.emplace(
        number,
        OpenRequest{std::move(request.command), std::move(request.reply), std::move(answered), {}, false});
    if (requests.size() > most_open) drop_abandoned(std::prev(requests.end()));
    return text;
}

void OpenRequests::withdraw_newest(Error reason) {
    auto newest = std::prev(requests.end());
    newest->second.reply.send(std::unexpected(std::move(reason)));
    forget(newest);
}

OpenRequests::Requests::iterator OpenRequests::forget(Requests::iterator request) {
    bytes -= request->second.bytes;
    return requests.erase(request);
}

// Drops all requests before `end` whose callers no longer wait.
void OpenRequests::drop_abandoned(Requests::iterator end) {
    for (auto older = requests.begin(); older != end;)
        older = older->second.reply.is_awaited() ? std::next(older) : forget(older);
}

std::string_view OpenRequests::answered_command(const Command& error) const {
    auto found = requests.find(request_number(error.params));
    return found == requests.end() ? std::string_view() : found->second.command;
}

void OpenRequests::take(const Command& command) {
    auto number = request_number(command.params);
    auto request = requests.find(number);
    if (command.name == "error") {
        if (request != requests.end()) complete(request, command.params);
        return;
    }
    if (request != requests.end()) {
        if (!std::exchange(request->second.has_codes, true)) {
            request->second.rows.clear();
            bytes -= std::exchange(request->second.bytes, 0);
        }
    } else {
        if (number) return;  // the request was dropped, because its caller no longer waits
        // This row has no return code. The server answers in order, so the row belongs to the oldest open
        // request whose answer can contain such a row.
        bool nameless = command.name.contains('=');
        request = std::ranges::find_if(requests, [&](auto& each) {
            auto& open = each.second;
            return !open.has_codes && (nameless || answers(command.name, open.command));
        });
        if (request == requests.end()) return;
    }
    keep(request->second, command);
}

void OpenRequests::keep(OpenRequest& open, const Command& row) {
    if (!open.reply.is_awaited() || open.rows.size() >= most_rows) return;
    std::size_t size = 0;
    for (auto& [key, value] : row.params) size += 100 + key.size() + value.size();
    if (bytes + size > most_bytes) drop_abandoned(requests.end());
    if (bytes + size > most_bytes) return;
    open.rows.push_back(answer_row(row));
    open.bytes += size;
    bytes += size;
}

void OpenRequests::complete(Requests::iterator request, const PropertyMap& error) {
    auto& open = request->second;
    open.answered(!prop_i64(error, "id"));
    open.reply.send(prop_i64(error, "id") ? CommandReply(std::unexpected(read_error(error)))
                                          : CommandReply(std::move(open.rows)));
    // The server answers in order. It has now answered this request, so it will not answer older ones any
    // more. Drop the older requests whose callers no longer wait. Otherwise they would get rows that belong
    // to later requests.
    drop_abandoned(request);
    forget(request);
}

PropertyMap answer_row(const Command& command) {
    auto row = command.params;
    row.erase("return_code");
    if (auto equals = command.name.find('='); equals != command.name.npos)
        row.emplace(unescape_value(command.name.substr(0, equals)),
                    unescape_value(command.name.substr(equals + 1)));
    return row;
}

}  // namespace kq
