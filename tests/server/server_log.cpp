/*
 * Keeps the server's log as the list "log" in its records and answers the command "logquery" from
 * it. A client's command goes through note_command, which looks up its title and copies selected
 * parameters, and then through note, which adds the author and the time. New lines go to the back
 * of the list, so query reads it backwards to return the newest lines first.
 */
#include "server/server_log.h"

#include "server/commands.h"

namespace kq {
namespace {

constexpr std::size_t most_lines = 10'000;

const std::unordered_map<std::string_view, std::string_view> worth_a_line = {
    {"banadd", "Ban Added"},
    {"bandel", "Ban Deleted"},
    {"channelcreate", "Channel Created"},
    {"channeldelete", "Channel Deleted"},
    {"channeledit", "Channel Edited"},
    {"clientdbdelete", "Database Entry Deleted"},
    {"complainadd", "Complaint Added"},
    {"serveredit", "Server Edited"},
    {"servergroupadd", "Server Group Created"},
    {"servergroupaddclient", "Server Group Assigned"},
    {"servergroupdel", "Server Group Deleted"},
    {"servergroupdelclient", "Server Group Removed"},
    {"tokenadd", "Privilege Key Created"},
    {"tokenuse", "Privilege Key Used"},
};

// Only parameters with these names are copied, so a new parameter stays out of the log until it is
// added here.
constexpr std::string_view told[] = {"banid", "banreason", "channel_name", "cid",  "cldbid", "hwid",
                                     "ip",    "name",      "sgid",         "time", "uid"};

// Lines stamped 10, 20 and 30 with end=20 and limit=2 give 20, then 10. A limit of 0 means no
// limit.
Refusal query(CommandCall& call) {
    auto limit = number_of(call.params, "limit");
    std::vector<PropertyMap> rows;
    auto& log = call.server.records.lists["log"];
    for (auto line = log.rbegin(); line != log.rend() && (!limit || rows.size() < limit); ++line)
        if (!call.params.contains("end") || number_of(*line, "timestamp") <= number_of(call.params, "end"))
            rows.push_back(*line);
    if (rows.empty()) return no_result;
    call.server.answer(call.client, "notifylogquery", rows);
    return ok;
}

}  // namespace

void note(TestServer& server, std::string_view action, ClientId who, PropertyMap details) {
    auto author = server.author(who);
    details["action"] = action;
    details["timestamp"] = std::to_string(server.message_time());
    details["invoker_nickname"] = author["name"];
    details["invoker_database_id"] = author["cldbid"];
    auto& log = server.records.lists["log"];
    // The oldest line goes before the new one is added, so the list does not grow past its limit
    // here.
    if (log.size() == most_lines) log.erase(log.begin());
    log.push_back(std::move(details));
}

void note_command(TestServer& server, ClientId who, const std::vector<Command>& entries) {
    auto action = worth_a_line.find(entries[0].name);
    if (action == worth_a_line.end()) return;
    PropertyMap details;
    for (auto key : told)
        if (auto value = text_of(entries[0].params, std::string(key)); !value.empty())
            details[std::string(key)] = value;
    note(server, action->second, who, std::move(details));
}

const Actions log_commands = {{"logquery", query}};

}  // namespace kq
