/*
 * Each handler reads the text parameters of a command, reads or changes rows in the server's
 * records and returns a `Refusal`, whose id is 0 if nothing was refused. The rows are maps from
 * text to text, so ids are compared as text and turned into numbers only where other functions
 * need them. Handlers with something to show send their rows before they return. The table at the
 * end connects command names to handlers. Keys and messages take their ids from one shared counter
 * in the records.
 */
#include "base/text.h"
#include "server/people.h"
#include "server/rights.h"

// Handles commands about privilege keys, complaints, offline messages and query logins.

namespace kq {
namespace {

using Rows = std::vector<PropertyMap>;

const Refusal no_key{1540, "token unknown"};

// Returns the first row whose property has this value, or null if there is none. The pointer leads
// into `rows`, so it must not be used after rows are added or removed.
PropertyMap* find_row(Rows& rows, const std::string& key, const std::string& value) {
    auto found = std::ranges::find_if(rows, [&](auto& row) { return text_of(row, key) == value; });
    return found == rows.end() ? nullptr : &*found;
}

// Sends the rows as the answer to the caller. A list without rows is not sent: the command is
// refused with `no_result` instead, so clients learn that there is nothing to show.
Refusal tell(CommandCall& call, std::string_view answer, const Rows& rows) {
    if (rows.empty()) return no_result;
    call.server.answer(call.client, answer, rows);
    return ok;
}

// Returns a reference, so what handlers add, edit or erase changes the server's records
// themselves.
Rows& keys(CommandCall& call) {
    return call.server.records.lists["privilege keys"];
}

// Creates a key for a server group, or for a channel group if "tokentype" is 1. "tokenid1" is the
// group and "tokenid2" the channel, which is stored as 0 for server groups. For example,
// "tokentype=0 tokenid1=6" gives a row with type "0", first id "6" and second id "0".
Refusal key_add(CommandCall& call) {
    auto& world = call.server.world;
    bool in_channel = number_of(call.params, "tokentype") == 1;
    auto group = text_of(call.params, "tokenid1");
    auto channel = in_channel ? number_of(call.params, "tokenid2") : 0;
    // Group and channel must exist before a key is made for them. The two kinds of group are in
    // separate lists and have their ids under different names, so both are chosen by the type.
    if (!find_row(in_channel ? world.channel_groups : world.server_groups, in_channel ? "cgid" : "sgid",
                  group))
        return no_group;
    if (in_channel && !world.channels.contains(channel)) return no_channel;
    auto token = random_hex(40);
    keys(call).push_back({{"token", token},
                          {"token_id", std::to_string(++call.server.records.last_id)},
                          {"token_type", in_channel ? "1" : "0"},
                          {"token_id1", group},
                          {"token_id2", std::to_string(channel)},
                          {"token_created", call.server.author(call.client)["time"]},
                          {"token_description", text_of(call.params, "tokendescription")}});
    // The answer holds just the token itself, which is what somebody needs to use the key.
    return tell(call, "notifytokenadd", {{{"token", token}}});
}

Refusal key_edit(CommandCall& call) {
    auto* key = find_row(keys(call), "token", text_of(call.params, "token"));
    if (!key) return no_key;
    // Without this parameter, the command succeeds and leaves the description as it was. The name
    // has an underscore here, while `key_add` reads "tokendescription".
    if (call.params.contains("token_description"))
        (*key)["token_description"] = text_of(call.params, "token_description");
    return ok;
}

Refusal key_delete(CommandCall& call) {
    // `erase_if` returns how many rows it removed, so 0 means that no key had this token.
    return std::erase_if(keys(call),
                         [&](auto& key) { return text_of(key, "token") == text_of(call.params, "token"); })
               ? ok
               : no_key;
}

// Returns what a privilege key does, as a list with one action: 1 = adds its user to a server group, 3 = to a
// channel group.
Refusal key_actions(CommandCall& call) {
    auto* key = find_row(keys(call), "token", text_of(call.params, "token"));
    if (!key) return no_key;
    return tell(call, "notifytokenactions",
                {{{"action_id", text_of(*key, "token_id")},
                  {"action_type", text_of(*key, "token_type") == "1" ? "3" : "1"},
                  {"action_id1", text_of(*key, "token_id1")},
                  {"action_id2", text_of(*key, "token_id2")}}});
}

// A client uses a privilege key and gets into the key's group. Each key works only once.
Refusal key_use(CommandCall& call) {
    auto* found = find_row(keys(call), "token", text_of(call.params, "token"));
    if (!found) return no_key;
    // A copy, because erasing moves or destroys the row that `found` points to, and its ids are
    // still needed below. The comparison in `erase_if` also needs a value that stays the same
    // while rows move.
    const auto key = *found;
    std::erase_if(keys(call), [&](auto& other) { return other == key; });
    auto person = database_id(call.server, call.client);
    // `key_add` stored the group in "token_id1" and the channel in "token_id2". A server group has
    // no channel, so the other branch uses the first id alone.
    if (text_of(key, "token_type") == "1")
        set_channel_group(call.server, person, number_of(key, "token_id2"), number_of(key, "token_id1"), 0);
    else
        set_membership(call.server, person, number_of(key, "token_id1"), true, 0);
    return ok;
}

Rows& complaints(CommandCall& call) {
    return call.server.records.lists["complaints"];
}

// Returns a filter for complaints. If `params` contains "tcldbid", only complaints about this person pass. If
// it contains "fcldbid", only complaints that this person has written pass.
auto about(const PropertyMap& params) {
    // The filter keeps a reference to `params`, so `params` must live as long as the filter is
    // used. If neither parameter is present, all complaints pass. If both are, a complaint must
    // match both.
    return [&](const PropertyMap& complaint) {
        return std::ranges::all_of(std::array{"tcldbid", "fcldbid"}, [&](auto key) {
            return !params.contains(key) || text_of(complaint, key) == text_of(params, key);
        });
    };
}

Refusal complaint_list(CommandCall& call) {
    Rows rows;
    std::ranges::copy_if(complaints(call), std::back_inserter(rows), about(call.params));
    return tell(call, "notifycomplainlist", rows);
}

// Records a complaint by the caller about a person, who is given by database id. One author can
// have one complaint about the same person at a time.
Refusal complaint_add(CommandCall& call) {
    auto author = call.server.author(call.client);
    auto id = number_of(call.params, "tcldbid");
    auto* target = find_person(call.server, id);
    if (!target) return no_client;
    // Checks the caller's power against each of the target's visits. The first refusal ends the
    // command before anything is stored.
    for (auto client : visits(call.server, id))
        if (auto refusal = may_against(call, "i_client_complain_power", client); refusal.id) return refusal;
    // With just the two ids, the new complaint can itself serve as the filter for `about`. The
    // message is not compared: after "loud", a complaint "again" by the same author about the same
    // person is a duplicate.
    PropertyMap complaint{{"tcldbid", std::to_string(id)}, {"fcldbid", author["cldbid"]}};
    if (std::ranges::any_of(complaints(call), about(complaint))) return duplicate;
    // The names are stored as they are now, so the list still shows them after somebody has taken
    // another nickname.
    complaint.insert({{"tname", text_of(target->properties, "client_nickname")},
                      {"fname", author["name"]},
                      {"message", text_of(call.params, "message")},
                      {"timestamp", author["time"]}});
    complaints(call).push_back(std::move(complaint));
    return ok;
}

// Serves both delete commands. With both ids in the parameters, it removes what one author wrote
// about one person; with "tcldbid" alone, it removes all complaints about that person.
Refusal complaint_delete(CommandCall& call) {
    bool own = text_of(call.params, "fcldbid") == call.server.author(call.client)["cldbid"];
    // Callers who name themselves as the author need just the right to delete their own
    // complaints. If they lack it, or name another author or none, they need the general right.
    if (!own || may(call, "b_client_complain_delete_own").id)
        if (auto refusal = may(call, "b_client_complain_delete"); refusal.id) return refusal;
    return std::erase_if(complaints(call), about(call.params)) ? ok : no_result;
}

// Clients see only the messages that are addressed to them.
Rows own_messages(CommandCall& call) {
    Rows rows;
    for (auto& message : call.server.records.lists["messages"])
        if (text_of(message, "recipient") == call.server.author(call.client)["uid"]) rows.push_back(message);
    // The rows are copies, so the stored messages keep their recipient.
    for (auto& row : rows) row.erase("recipient");
    return rows;
}

// Returns the stored message with the "msgid" from the parameters, for handlers that change it.
// The result is null both for an unknown id and for somebody else's message, so the caller gets
// the same refusal in both cases.
PropertyMap* own_message(CommandCall& call) {
    auto* message = find_row(call.server.records.lists["messages"], "msgid", text_of(call.params, "msgid"));
    return message && text_of(*message, "recipient") == call.server.author(call.client)["uid"] ? message
                                                                                               : nullptr;
}

Refusal message_list(CommandCall& call) {
    auto rows = own_messages(call);
    // The list goes without the texts. Clients fetch each text with "messageget".
    for (auto& row : rows) row.erase("message");
    return tell(call, "notifymessagelist", rows);
}

// Reading a message does not mark it as read. Clients do that with "messageupdateflag".
Refusal message_get(CommandCall& call) {
    auto rows = own_messages(call);
    std::erase_if(rows, [&](auto& row) { return text_of(row, "msgid") != text_of(call.params, "msgid"); });
    return tell(call, "notifymessage", rows);
}

Refusal message_add(CommandCall& call) {
    auto recipient = text_of(call.params, "cluid");
    // The recipient must be known to the server but need not be connected.
    if (!call.server.of<People>().ids.contains(recipient)) return no_client;
    auto author = call.server.author(call.client);
    call.server.records.lists["messages"].push_back({{"msgid", std::to_string(++call.server.records.last_id)},
                                                     {"recipient", recipient},
                                                     {"cluid", author["uid"]},
                                                     {"subject", text_of(call.params, "subject")},
                                                     {"message", text_of(call.params, "message")},
                                                     {"timestamp", author["time"]},
                                                     {"flag_read", "0"}});
    return ok;
}

// Sets or clears the read mark: "1" means read, and any other value means unread.
Refusal message_mark(CommandCall& call) {
    auto* message = own_message(call);
    if (!message) return no_result;
    (*message)["flag_read"] = text_of(call.params, "flag") == "1" ? "1" : "0";
    return ok;
}

Refusal message_delete(CommandCall& call) {
    auto* message = own_message(call);
    if (!message) return no_result;
    auto& all = call.server.records.lists["messages"];
    // `message` points into this same vector, so its distance from the start is its index. For the
    // third message this is 2.
    all.erase(all.begin() + (message - all.data()));
    return ok;
}

Rows& logins(CommandCall& call) {
    return call.server.records.lists["query logins"];
}

Refusal login_list(CommandCall& call) {
    auto rows = logins(call);
    // Removes the passwords from a copy, so the stored logins keep theirs.
    for (auto& row : rows) row.erase("client_login_password");
    return tell(call, "notifyquerylist", rows);
}

// Creates a login for the person in "cldbid", or for the caller if this parameter is missing. The
// server chooses the password, and this answer is where the client learns it, since `login_list`
// leaves it out.
Refusal login_create(CommandCall& call) {
    auto name = text_of(call.params, "client_login_name");
    // Trimming is only for this check, so a name of blanks is refused. Other names are stored with
    // their blanks.
    if (trim(name).empty()) return {1541, "invalid parameter size"};
    if (find_row(logins(call), "client_login_name", name)) return {1282, "query account already exists"};
    auto owner = call.params.contains("cldbid") ? number_of(call.params, "cldbid")
                                                : database_id(call.server, call.client);
    auto* person = find_person(call.server, owner);
    if (!person) return no_client;
    PropertyMap login{{"client_login_name", name},
                      {"client_login_password", random_hex(12)},
                      {"client_unique_identifier", text_of(person->properties, "client_unique_identifier")},
                      {"client_bound_server", "1"}};
    logins(call).push_back(login);
    return tell(call, "notifyquerycreated", {login});
}

Refusal login_delete(CommandCall& call) {
    auto gone = std::erase_if(logins(call), [&](auto& login) {
        return text_of(login, "client_login_name") == text_of(call.params, "client_login_name");
    });
    return gone ? ok : no_result;
}

}  // namespace

// "complaindel" and "complaindelall" share a handler, because the parameters alone decide how much
// is deleted.
const Actions administration_commands = {
    {"complainadd", complaint_add},
    {"complaindel", complaint_delete},
    {"complaindelall", complaint_delete},
    {"complainlist", complaint_list},
    {"messageadd", message_add},
    {"messagedel", message_delete},
    {"messageget", message_get},
    {"messagelist", message_list},
    {"messageupdateflag", message_mark},
    {"querycreate", login_create},
    {"querydelete", login_delete},
    {"querylist", login_list},
    {"tokenactionlist", key_actions},
    {"tokenadd", key_add},
    {"tokendelete", key_delete},
    {"tokenedit", key_edit},
    {"tokenuse", key_use},
    {"tokenlist", [](CommandCall& call) { return tell(call, "notifytokenlist", keys(call)); }},
};

}  // namespace kq
