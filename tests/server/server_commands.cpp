/*
 * Plays the server's side of the protocol: reads a client's command text, changes the simulated
 * `world`, and announces the change as events. `read_command` sends a peer without a client id to
 * `log_in` and the others to `command`, which looks up the method in `actions`. The method returns
 * a `Refusal`, and `read_command` turns it into the closing "error" answer, also on success.
 * People in `world.clients` may be made up; only those with a connection are in `speakers` too.
 * Coming, moving and going run through `enter`, `move` and `leave`, which keep the world and the
 * events in step.
 */
#include "base/text.h"
#include "protocol/identity.h"
#include "server/test_server.h"

namespace kq {
namespace {

constexpr std::size_t rows_per_text = 100;  // of a long list, so that voice finds its way between

// Callers test `id` to see whether something was refused, so the id of this one has to stay 0.
const Refusal ok;
const Refusal no_client{512, "invalid clientID"};
const Refusal no_channel{768, "invalid channelID"};
const Refusal no_group{2560, "invalid group ID"};

// Parameters keep their order and may repeat a key, which the "|" separators in `answer` need and
// a map could not hold.
Parameters to_parameters(const PropertyMap& properties) {
    return {properties.begin(), properties.end()};
}

// What the client sets of himself or his channel, without the addressing.
Parameters changes_in(const PropertyMap& params, std::string_view prefix) {
    // The prefix drops keys like "cid", "cpw" and "return_code", which steer the command and must
    // not end up among the stored properties.
    Parameters changes;
    for (auto& [key, value] : params)
        if (key.starts_with(prefix)) changes.emplace_back(key, value);
    return changes;
}

void append(Parameters& to, Parameters more) {
    std::ranges::move(more, std::back_inserter(to));
}

}  // namespace

// Maps a command's name to the method that runs it. The entries with `nothing` succeed without any
// effect. "clientinit" is not here, because it runs before the peer has a client id; a client that
// sends it again after the login gets "command not found".
const std::unordered_map<std::string_view, TestServer::Action> TestServer::actions = {
    {"banclient", &TestServer::ban_client},
    {"channelcreate", &TestServer::channel_create},
    {"channeldelete", &TestServer::channel_delete},
    {"channeledit", &TestServer::channel_edit},
    {"channelgrouplist", &TestServer::channel_group_list},
    {"channellist", &TestServer::channel_list},
    {"channelmove", &TestServer::channel_move},
    {"channelsubscribe", &TestServer::nothing},
    {"channelsubscribeall", &TestServer::nothing},
    {"clientdisconnect", &TestServer::client_disconnect},
    {"clientkick", &TestServer::client_kick},
    {"clientlist", &TestServer::client_list},
    {"clientmove", &TestServer::client_move},
    {"clientpoke", &TestServer::client_poke},
    {"clientupdate", &TestServer::client_update},
    {"sendtextmessage", &TestServer::send_text_message},
    {"serveredit", &TestServer::server_edit},
    {"servergetvariables", &TestServer::server_get_variables},
    {"servergroupaddclient", &TestServer::server_group_add_client},
    {"servergroupdelclient", &TestServer::server_group_delete_client},
    {"servergrouplist", &TestServer::server_group_list},
    {"setclientchannelgroup", &TestServer::set_client_channel_group},
    {"setconnectioninfo", &TestServer::nothing},
};

Refusal TestServer::command(ClientId client, std::string_view text) {
    auto entries = parse_commands(text);
    if (entries.empty()) return {256, "command not found"};
    // Refusals set in advance win over the table, so even a command that has no action can be
    // given its own error.
    if (auto refusal = refusals.find(entries[0].name); refusal != refusals.end()) return refusal->second;
    auto action = actions.find(entries[0].name);
    if (action == actions.end()) return {256, "command not found"};
    return (this->*action->second)(client, entries);
}

// Runs one command text and answers it. `on_command` sees each text first, even one that cannot be
// parsed and so gets no answer.
void TestServer::read_command(Peer& peer, const std::string& text) {
    on_command(peer.client, text);
    // Only the first entry is parsed here, since the command's name, the login data and the return
    // code stand in it. `command` parses the whole text again for the methods that handle several
    // entries.
    auto first = parse_commands(text.substr(0, text.find('|')));
    if (first.empty()) return;
    auto& params = first[0].params;
    // A client id of 0 means that the peer has not logged in yet. Then nothing but "clientinit" is
    // accepted.
    auto refusal = peer.client                     ? command(peer.client, text)
                   : first[0].name == "clientinit" ? log_in(peer, params)
                                                   : Refusal{1, "log in first"};
    Parameters error{{"id", std::to_string(refusal.id)}, {"msg", refusal.text}, {"extra_msg", refusal.extra}};
    if (refusal.permission) error.emplace_back("failed_permid", std::to_string(refusal.permission));
    // The code goes back unchanged, so that the client can match the answer to its command.
    if (params.contains("return_code")) error.emplace_back("return_code", params["return_code"]);
    // Leaves out empty parts, such as "extra_msg" for a refusal without extra text. The answer
    // then goes straight to the link, because a refused login has no client id to address.
    std::erase_if(error, [](auto& part) { return part.second.empty(); });
    (void)peer.link.send_command(build_command_text("error", error), runtime.now());
    touch(peer);
}

// Checks everything that can refuse the login before it changes the world, so a refused peer
// leaves no client behind. After that the order matters: register the client, greet it, show it
// the others, and only then let it enter a channel.
Refusal TestServer::log_in(Peer& peer, const PropertyMap& params) {
    if (auto refusal = refusals.find("clientinit"); refusal != refusals.end()) return refusal->second;
    // The identity comes from the key of the link and not from the parameters, so bans hold
    // whatever the client says about itself.
    auto unique_id = unique_id_of(peer.link.peer_key());
    // Expired bans go first, so each ban that the loop finds is still in force and the remaining
    // time cannot be negative.
    std::erase_if(bans, [&](auto& ban) { return ban.until <= runtime.now(); });
    // A ban matches by identity or by nickname. An empty nickname in a ban means that it has none;
    // without that test it would match a login with an empty name.
    for (auto& ban : bans)
        if (ban.unique_id == unique_id ||
            (!ban.nickname.empty() && ban.nickname == text_of(params, "client_nickname"))) {
            // Whole seconds, rounded down: 90.7 seconds left are reported as 90. Bans without an
            // end have `Time::max()` and show their reason instead.
            auto left = std::chrono::duration_cast<seconds>(ban.until - runtime.now()).count();
            return {3329, "connection failed, you are banned",
                    ban.until == Time::max() ? ban.reason
                                             : "ban expires in " + std::to_string(left) + " seconds"};
        }
    if (security_level_of(peer.link.peer_key(), number_of(params, "client_key_offset")) <
        world.security_level)
        return {519, "security level too low", std::to_string(world.security_level)};
    if (!world.password.empty() && text_of(params, "client_server_password") != world.password)
        return {520, "invalid server password"};
    // The new client is not in the list yet, so with a maximum of 32 the 32nd client gets in and
    // the 33rd is refused. Made-up people count as well.
    if (world.clients.size() >= number_of(world.server, "virtualserver_maxclients"))
        return {1026, "server is full"};
    auto nickname = text_of(params, "client_nickname");
    if (trim(nickname).empty()) return {1541, "invalid parameter size"};

    auto channel = world.default_channel;
    // A wish for a channel that does not exist, is full or has another password does not fail the
    // login. The client lands in the default channel instead.
    if (auto name = text_of(params, "client_default_channel"); !name.empty())
        if (auto wanted = world.find_channel(name);
            wanted && !admit(wanted, text_of(params, "client_default_channel_password")).id)
            channel = wanted;

    // Channel 0 keeps the new client out of all channels for now, so that nobody hears of it
    // before its real identity replaces the made-up one and it has been greeted.
    auto id = add_made_up_client(nickname, 0);
    auto& client = world.clients[id];
    client.properties["client_unique_identifier"] = unique_id;
    client.properties["client_version"] = text_of(params, "client_version");
    client.properties["client_platform"] = text_of(params, "client_platform");
    peer.client = id;
    // Stores a pointer to the peer, not a copy. `leave` and `lost` remove it, so the peer must
    // stay in place until then.
    speakers[id] = &peer;
    peer.link.set_client_id(0);

    // The name is read back from the client, because it may have got a number: a second "Ann"
    // learns here that she is "Ann1". The count of clients already includes the new one.
    auto greeting = to_parameters(world.server);
    append(greeting, {{"aclid", std::to_string(id)},
                      {"acn", client.properties["client_nickname"]},
                      {"virtualserver_clientsonline", std::to_string(world.clients.size())},
                      {"virtualserver_channelsonline", std::to_string(world.channels.size())}});
    tell(id, build_command_text("initserver", greeting));
    // Shows the people who are already here as if they had just come into view. The new client is
    // left out, because `enter` announces it. If nobody else is here, `answer` sends nothing.
    std::vector<PropertyMap> others;
    for (auto& [other, someone] : world.clients)
        if (other != id) {
            others.push_back(someone.properties);
            others.back().insert({{"cfid", "0"}, {"ctid", someone.properties["cid"]}, {"reasonid", "2"}});
        }
    answer(id, "notifycliententerview", others);
    enter(id, channel);
    return ok;
}

// Adds a person with default properties and returns the new id. `log_in` uses it for real clients
// too and then overwrites the identity, version and platform.
ClientId TestServer::add_made_up_client(const std::string& nickname, ChannelId channel) {
    auto free_name = nickname;
    // Captures `free_name` by reference, so each round of the loop below tests the newest
    // candidate.
    auto taken = [&](auto& client) {
        return text_of(client.second.properties, "client_nickname") == free_name;
    };
    // Numbers are added to the original name, not to the last try: "Ann", "Ann1", "Ann2", not
    // "Ann12".
    for (int i = 1; std::ranges::any_of(world.clients, taken); ++i) free_name = nickname + std::to_string(i);
    auto id = world.free_client_id();
    world.clients[id].properties = {
        {"clid", std::to_string(id)},
        {"client_nickname", free_name},
        {"client_unique_identifier", unique_id_of("made up: " + free_name)},
        {"client_database_id", std::to_string(id)},
        {"client_type", "0"},
        {"client_servergroups", "8"},
        {"client_channel_group_id", "7"},
        {"client_channel_group_inherited_channel_id", "0"},
        {"client_away", "0"},
        {"client_input_muted", "0"},
        {"client_output_muted", "0"},
        {"client_input_hardware", "1"},
        {"client_output_hardware", "1"},
        {"client_talk_power", "0"},
        {"client_talk_request", "0"},
        {"client_is_talker", "0"},
        {"client_is_recording", "0"},
        {"client_is_channel_commander", "0"},
        {"client_icon_id", "0"},
        {"client_country", "DE"},
    };
    // With channel 0 nothing is announced, and the caller has to call `enter` later.
    if (channel) enter(id, channel);
    return id;
}

// Rows of an answer. The first entry of each text names the command.
void TestServer::answer(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows) {
    // Each round sends one text of at most 100 rows: 250 rows give texts of 100, 100 and 50. The
    // `std::min` stops the last one at the end of the list. An empty list sends no text at all.
    for (std::size_t i = 0; i < rows.size(); i += rows_per_text) {
        Parameters params;
        for (auto row = i; row < std::min(i + rows_per_text, rows.size()); ++row) {
            // A separator goes between rows but not before the first row of a text, so the test is
            // against `i` and not against 0.
            if (row != i) params.emplace_back("|", "");
            append(params, to_parameters(rows[row]));
        }
        tell(client, build_command_text(name, params));
    }
}

// Returns text to append to a finished event, which is why it begins with a space and escapes the
// values itself. Id 0, or a client that is no longer in the world, is shown as "Server".
std::string TestServer::name_invoker(ClientId invoker) const {
    auto found = world.clients.find(invoker);
    if (found == world.clients.end()) return " invokerid=0 invokername=" + escape_value("Server");
    auto& properties = found->second.properties;
    return " invokerid=" + std::to_string(invoker) +
           " invokername=" + escape_value(text_of(properties, "client_nickname")) +
           " invokeruid=" + escape_value(text_of(properties, "client_unique_identifier"));
}

// Puts a client who was in no channel into one; changes between channels go through `move`. The id
// must exist already, since the lookup would otherwise create an empty client. "cid" must always
// follow `channel`, because the lists are built from the properties.
void TestServer::enter(ClientId id, ChannelId channel) {
    auto& client = world.clients[id];
    client.channel = channel;
    client.properties["cid"] = std::to_string(channel);
    Parameters params{{"cfid", "0"}, {"ctid", std::to_string(channel)}, {"reasonid", "0"}};
    append(params, to_parameters(client.properties));
    tell_all(build_command_text("notifycliententerview", params));
}

// Removes a client from the world. The event goes out while the client is still registered, so
// that `name_invoker` also finds an invoker who removes himself.
void TestServer::leave(ClientId id, int reason, const std::string& message, ClientId invoker,
                       std::uint64_t ban_time) {
    auto found = world.clients.find(id);
    if (found == world.clients.end()) return;
    // Copied, because the entry is gone by the time the channel is checked below.
    auto channel = found->second.channel;
    auto text = build_command_text("notifyclientleftview", {{"clid", std::to_string(id)},
                                                            {"cfid", std::to_string(channel)},
                                                            {"ctid", "0"},
                                                            {"reasonid", std::to_string(reason)},
                                                            {"reasonmsg", message}});
    // A ban without an end has a time of 0, so its event carries no "bantime".
    if (ban_time) text += " bantime=" + std::to_string(ban_time);
    // Kicks from the server (5) and bans (6) name an invoker in any case, so with invoker 0 the
    // event says "Server". Other reasons name one only if there is one.
    tell_all(invoker || reason == 5 || reason == 6 ? text + name_invoker(invoker) : text);
    // Made-up people have no link to close. For real ones the peer's id becomes 0, so the peer
    // counts as not logged in from here on.
    if (auto speaker = speakers.find(id); speaker != speakers.end()) {
        speaker->second->client = 0;
        speaker->second->link.close(runtime.now());
        touch(*speaker->second);
        speakers.erase(speaker);
    }
    world.clients.erase(id);
    // Has to follow the erase, or the channel would still count the person who is leaving.
    drop_empty_channel(channel);
}

// A link has ended without a good-bye.
void TestServer::lost(ClientId client, const std::string& reason) {
    // The link ended before a login, so nobody has to be told.
    if (!client) return;
    // Taken out first, so that `leave` finds no peer and does not close a link that has already
    // ended.
    speakers.erase(client);
    leave(client, reason.starts_with("Timeout") ? 3 : 8, "connection lost", 0);
}

// Changes the channel without asking `admit`, so callers check the password and limit themselves
// where these matter. The id must exist.
void TestServer::move(ClientId id, ChannelId channel, int reason, const std::string& message,
                      ClientId invoker) {
    auto& client = world.clients[id];
    auto from = std::exchange(client.channel, channel);
    // Someone who is already there causes no event, for example when he is kicked from the default
    // channel into the default channel.
    if (from == channel) return;
    client.properties["cid"] = std::to_string(channel);
    auto text = build_command_text("notifyclientmoved", {{"clid", std::to_string(id)},
                                                         {"cfid", std::to_string(from)},
                                                         {"ctid", std::to_string(channel)},
                                                         {"reasonid", std::to_string(reason)},
                                                         {"reasonmsg", message}});
    // Reason 0 means that the client moved by itself, so no invoker is named.
    tell_all(reason ? text + name_invoker(invoker) : text);
    // Comes after the event, so that clients see the last person go before they hear that the
    // channel is gone.
    drop_empty_channel(from);
}

// Removes only channels that `channel_create` has marked as temporary, and only once nobody is
// inside. The server counts as the one who deleted them.
void TestServer::drop_empty_channel(ChannelId id) {
    auto channel = world.channels.find(id);
    if (channel == world.channels.end() || !channel->second.gone_when_empty || world.clients_in(id)) return;
    world.remove_channel(id);
    tell_all("notifychanneldeleted cid=" + std::to_string(id) + name_invoker(0));
}

// Only checks and changes nothing. The password counts only if its flag is "1", and the limit only
// if the unlimited flag is exactly "0". With a limit of 5, the fifth person gets in and the sixth
// does not.
Refusal TestServer::admit(ChannelId id, const std::string& password) const {
    auto channel = world.channels.find(id);
    if (channel == world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    if (text_of(properties, "channel_flag_password") == "1" &&
        text_of(properties, "channel_password") != password)
        return {781, "invalid channel password"};
    if (text_of(properties, "channel_flag_maxclients_unlimited") == "0" &&
        world.clients_in(id) >= number_of(properties, "channel_maxclients"))
        return {777, "channel maxclient or maxfamily reached"};
    return ok;
}

// Returns null for an unknown id. The pointer leads into `world.clients`, so it is dead once
// `leave` has erased that client.
ServerClient* TestServer::find(const PropertyMap& params, const char* key) {
    auto found = world.clients.find(ClientId(number_of(params, key)));
    return found == world.clients.end() ? nullptr : &found->second;
}

// Stores the changes and announces only these, not all properties. Takes a copy, because the id is
// put in front for the event after the loop has stored the rest.
void TestServer::update(ClientId id, Parameters changes) {
    for (auto& [key, value] : changes) world.clients[id].properties[key] = value;
    changes.insert(changes.begin(), {"clid", std::to_string(id)});
    tell_all(build_command_text("notifyclientupdated", changes));
}

Refusal TestServer::nothing(ClientId, const Entries&) {
    return ok;
}

Refusal TestServer::channel_list(ClientId client, const Entries&) {
    std::vector<PropertyMap> rows;
    for (auto& [id, channel] : world.channels) {
        // The row is a copy, so the password and description vanish from the answer but stay in
        // the world, where `admit` needs the password.
        rows.push_back(channel.properties);
        rows.back().erase("channel_password");
        rows.back().erase("channel_description");
    }
    answer(client, "channellist", rows);
    return ok;
}

Refusal TestServer::client_list(ClientId client, const Entries&) {
    std::vector<PropertyMap> rows;
    for (auto& [id, other] : world.clients) rows.push_back(other.properties);
    answer(client, "clientlist", rows);
    return ok;
}

Refusal TestServer::server_group_list(ClientId client, const Entries&) {
    answer(client, "notifyservergrouplist", world.server_groups);
    return ok;
}

Refusal TestServer::channel_group_list(ClientId client, const Entries&) {
    answer(client, "notifychannelgrouplist", world.channel_groups);
    return ok;
}

Refusal TestServer::server_get_variables(ClientId client, const Entries&) {
    // A copy again: the counts and the uptime are worked out for each answer and do not get into
    // the stored properties.
    auto row = world.server;
    row["virtualserver_clientsonline"] = std::to_string(world.clients.size());
    row["virtualserver_channelsonline"] = std::to_string(world.channels.size());
    row["virtualserver_uptime"] =
        std::to_string(std::chrono::duration_cast<seconds>(runtime.now() - started).count());
    answer(client, "notifyserverupdated", {row});
    return ok;
}

Refusal TestServer::server_edit(ClientId client, const Entries& entries) {
    auto changes = changes_in(entries[0].params, "virtualserver_");
    for (auto& [key, value] : changes) world.server[key] = value;
    // `log_in` compares with `world.password`, so storing the property alone would not change what
    // clients must enter. An empty value turns the check off.
    if (auto password = entries[0].params.find("virtualserver_password"); password != entries[0].params.end())
        world.password = password->second;
    tell_all(build_command_text("notifyserveredited", changes) + name_invoker(client));
    return ok;
}

// Moves one or more clients into the channel named in the first entry. The channel is checked
// once, before anybody moves. An unknown client ends the command, but those in earlier entries
// have moved by then.
Refusal TestServer::client_move(ClientId client, const Entries& entries) {
    auto channel = number_of(entries[0].params, "cid");
    auto refusal = admit(channel, text_of(entries[0].params, "cpw"));
    if (refusal.id) return refusal;
    for (auto& entry : entries) {
        if (!find(entry.params)) return no_client;
        auto id = ClientId(number_of(entry.params, "clid"));
        // Going by oneself has reason 0, being moved by somebody else has 1.
        move(id, channel, id == client ? 0 : 1, "", client);
    }
    return ok;
}

Refusal TestServer::client_kick(ClientId client, const Entries& entries) {
    auto message = text_of(entries[0].params, "reasonmsg");
    // Reason 4 kicks from the channel only, which means a move to the default channel. Every other
    // number kicks from the server.
    bool from_server = number_of(entries[0].params, "reasonid") != 4;
    for (auto& entry : entries) {
        if (!find(entry.params)) return no_client;
        auto id = ClientId(number_of(entry.params, "clid"));
        if (from_server)
            leave(id, 5, message, client);
        else
            move(id, world.default_channel, 4, message, client);
    }
    return ok;
}

// Bans the identity of the client in the first entry and then removes him. Made-up people can be
// banned too.
Refusal TestServer::ban_client(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    auto* banned = find(params);
    if (!banned) return no_client;
    auto time = number_of(params, "time");
    auto reason = text_of(params, "banreason");
    // Must come before `leave`, which erases the client that `banned` points to. A time of 0 means
    // no end; 60 means that the ban is over a minute from now.
    bans.push_back({text_of(banned->properties, "client_unique_identifier"), "", reason,
                    time ? runtime.now() + seconds(time) : Time::max()});
    leave(ClientId(number_of(params, "clid")), 6, reason, client, time);
    return ok;
}

Refusal TestServer::client_disconnect(ClientId client, const Entries& entries) {
    // Invoker 0 together with reason 8 leaves the invoker out of the event.
    leave(client, 8, text_of(entries[0].params, "reasonmsg"), 0);
    return ok;
}

Refusal TestServer::client_poke(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    if (!find(params)) return no_client;
    tell(ClientId(number_of(params, "clid")),
         build_command_text("notifyclientpoke", {{"msg", text_of(params, "msg")}}) + name_invoker(client));
    return ok;
}

Refusal TestServer::client_update(ClientId client, const Entries& entries) {
    auto changes = changes_in(entries[0].params, "client_");
    // Looks for a clash before anything is stored, so a refused command changes none of its
    // properties. The client's own entry is skipped, so sending the current name again is fine.
    // Unlike at the login, a taken name gets no number here.
    for (auto& [key, value] : changes)
        if (key == "client_nickname")
            for (auto& [id, other] : world.clients)
                if (id != client && text_of(other.properties, key) == value)
                    return {513, "nickname is already in use"};
    update(client, std::move(changes));
    return ok;
}

// Mode 1 writes to one client, 2 to a channel and 3 to everybody; other modes are refused. The
// event's address differs by mode: "target" for a client, "cid" for a channel, none for the
// server.
Refusal TestServer::send_text_message(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    auto mode = number_of(params, "targetmode"), target = number_of(params, "target");
    Parameters message{{"targetmode", std::to_string(mode)}, {"msg", text_of(params, "msg")}};
    if (mode == 1) {
        if (!find(params, "target")) return no_client;
        message.emplace_back("target", std::to_string(target));
    } else if (mode == 2) {
        // Without a target, the message goes to the channel in which the sender is now.
        if (!target) target = world.clients[client].channel;
        if (!world.channels.contains(target)) return no_channel;
        message.emplace_back("cid", std::to_string(target));
    } else if (mode != 3) {
        return {1538, "invalid parameter"};
    }
    auto text = build_command_text("notifytextmessage", message) + name_invoker(client);
    // Goes through `speakers`, so only real connections get the text. The sender gets a copy in
    // each mode, even if he writes to a channel that he is not in.
    for (auto& [id, peer] : speakers)
        if (id == client || mode == 3 || (mode == 1 && id == target) ||
            (mode == 2 && world.clients[id].channel == target))
            tell(id, text);
    return ok;
}

Refusal TestServer::channel_create(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    auto name = text_of(params, "channel_name");
    if (trim(name).empty()) return {1541, "invalid parameter size"};
    auto parent = number_of(params, "cpid");
    if (parent && !world.channels.contains(parent)) return no_channel;
    // Names must differ only among channels with the same parent, so "Music" may exist once below
    // each of two channels.
    for (auto& [id, channel] : world.channels)
        if (number_of(channel.properties, "pid") == parent &&
            text_of(channel.properties, "channel_name") == name)
            return {771, "channel name is already in use"};
    auto changes = changes_in(params, "channel_");
    auto id = world.add_channel(parent, {changes.begin(), changes.end()});
    auto& channel = world.channels[id];
    // Clients are shown a copy without the password. The channel itself keeps it, because `admit`
    // compares with it.
    auto shown = channel.properties;
    shown.erase("channel_password");
    shown["cpid"] = std::to_string(parent);
    tell_all(build_command_text("notifychannelcreated", to_parameters(shown)) + name_invoker(client));
    // A channel that is neither permanent nor semi-permanent lives only as long as somebody is in
    // it, so its creator goes in at once. He needs no password, as `move` does not check one. The
    // new channel survives being empty until then, because `move` only checks the channel that was
    // left.
    if (!number_of(shown, "channel_flag_permanent") && !number_of(shown, "channel_flag_semi_permanent")) {
        channel.gone_when_empty = true;
        move(client, id, 0, "", client);
    }
    return ok;
}

Refusal TestServer::channel_edit(ClientId client, const Entries& entries) {
    auto id = number_of(entries[0].params, "cid");
    auto channel = world.channels.find(id);
    if (channel == world.channels.end()) return no_channel;
    auto changes = changes_in(entries[0].params, "channel_");
    // The order is not stored like the other properties. It goes to `world.move_channel` below,
    // which is called with the unchanged parent.
    for (auto& [key, value] : changes)
        if (key != "channel_order") channel->second.properties[key] = value;
    if (auto order = entries[0].params.find("channel_order"); order != entries[0].params.end())
        world.move_channel(id, number_of(channel->second.properties, "pid"),
                           number_of(entries[0].params, "channel_order"));
    // The new password is already stored at this point; it is only kept out of the event.
    std::erase_if(changes, [](auto& change) { return change.first == "channel_password"; });
    changes.insert(changes.begin(), {{"cid", std::to_string(id)}, {"reasonid", "10"}});
    tell_all(build_command_text("notifychanneledited", changes) + name_invoker(client));
    return ok;
}

Refusal TestServer::channel_move(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    auto id = number_of(params, "cid"), parent = number_of(params, "cpid"),
         order = number_of(params, "order");
    if (!world.channels.contains(id) || (parent && !world.channels.contains(parent))) return no_channel;
    // A channel cannot go below itself or one of its own descendants, as that would make a loop.
    // If 5 lies below 2, moving 2 into 5 is refused. Parent 0 stands for the top level.
    if (std::ranges::count(world.subtree(id), parent)) return {1538, "invalid parameter"};
    world.move_channel(id, parent, order);
    tell_all("notifychannelmoved cid=" + std::to_string(id) + " cpid=" + std::to_string(parent) +
             " order=" + std::to_string(order) + name_invoker(client));
    return ok;
}

Refusal TestServer::channel_delete(ClientId client, const Entries& entries) {
    auto id = number_of(entries[0].params, "cid");
    if (!world.channels.contains(id)) return no_channel;
    auto doomed = world.subtree(id);
    // The test covers the whole subtree, since deleting a parent would take the default channel
    // with it. `move` also needs that channel below as the place for the people inside.
    if (std::ranges::count(doomed, world.default_channel)) return {770, "default channel cannot be deleted"};
    // Collects everyone first, so that without "force" the command is refused before anybody has
    // been moved.
    std::vector<ClientId> inside;
    for (auto& [other, someone] : world.clients)
        if (std::ranges::count(doomed, someone.channel)) inside.push_back(other);
    if (!inside.empty() && !number_of(entries[0].params, "force")) return {772, "channel not empty"};
    // If the channel is temporary, moving the last person out already deletes and announces it
    // through `drop_empty_channel`. So the id must be looked up again before the removal.
    for (auto other : inside) move(other, world.default_channel, 4, "channel deleted", client);
    if (!world.channels.contains(id)) return ok;  // it went with the last one in it
    world.remove_channel(id);
    tell_all("notifychanneldeleted cid=" + std::to_string(id) + name_invoker(client));
    return ok;
}

// Finds the person by database id among the clients in the world, so somebody who is offline gives
// "invalid clientID". The groups are one text with commas: adding 10 to "8" gives "8,10", and
// adding it to an empty text gives just "10".
Refusal TestServer::server_group_add_client(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    for (auto& [id, other] : world.clients) {
        if (text_of(other.properties, "client_database_id") != text_of(params, "cldbid")) continue;
        auto& groups = other.properties["client_servergroups"];
        groups += (groups.empty() ? "" : ",") + text_of(params, "sgid");
        tell_all("notifyservergroupclientadded clid=" + std::to_string(id) +
                 " sgid=" + text_of(params, "sgid") + name_invoker(client));
        return ok;
    }
    return no_client;
}

Refusal TestServer::server_group_delete_client(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    for (auto& [id, other] : world.clients) {
        if (text_of(other.properties, "client_database_id") != text_of(params, "cldbid")) continue;
        // Builds the list anew without the group: "6,8,10" without 8 becomes "6,10". Comparing
        // whole parts keeps 18 when 8 is removed, which a plain text search would not. Removing
        // the last group leaves an empty text.
        std::string left;
        for (auto group : split(text_of(other.properties, "client_servergroups"), ','))
            if (group != text_of(params, "sgid")) left += (left.empty() ? "" : ",") + std::string(group);
        other.properties["client_servergroups"] = left;
        tell_all("notifyservergroupclientdeleted clid=" + std::to_string(id) +
                 " sgid=" + text_of(params, "sgid") + name_invoker(client));
        return ok;
    }
    return no_client;
}

// Replaces the group instead of adding to a list, since a client has one channel group at a time.
// The channel from the command is only passed on in the event.
Refusal TestServer::set_client_channel_group(ClientId client, const Entries& entries) {
    auto& params = entries[0].params;
    for (auto& [id, other] : world.clients) {
        if (text_of(other.properties, "client_database_id") != text_of(params, "cldbid")) continue;
        other.properties["client_channel_group_id"] = text_of(params, "cgid");
        tell_all("notifyclientchannelgroupchanged clid=" + std::to_string(id) + " cgid=" +
                 text_of(params, "cgid") + " cid=" + text_of(params, "cid") + name_invoker(client));
        return ok;
    }
    return no_client;
}

}  // namespace kq
