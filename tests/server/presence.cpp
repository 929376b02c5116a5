/*
 * Text from a connection arrives in read_command, which passes it to log_in until the connection
 * has a client, and to command afterwards. command tries prepared refusals and answers first, then
 * the tables of actions, and finally the plain lists in `records`. log_in, enter, move and leave
 * keep three things in step: the client in `world`, its copied properties such as "cid", and the
 * entry in `speakers` that leads to its connection. The order of their steps matters, because
 * events are built from this state. `return_code` belongs to the command that is running, and
 * answer adds it to the rows.
 */
#include "base/text.h"
#include "protocol/identity.h"
#include "protocol/password.h"
#include "server/broadcasts.h"
#include "server/entrance.h"
#include "server/permission_values.h"
#include "server/rights.h"
#include "server/server_log.h"

// Clients enter, leave and change their channel. This file handles that, and tells the other clients.

namespace kq {
namespace {

// The server splits long lists into commands with this many rows, so that it can send voice packets between
// them.
constexpr std::size_t rows_per_text = 100;

// The result is a sequence and not a map, so a name can occur more than once. tell_rows needs this
// to put several rows into one text.
Parameters to_parameters(const PropertyMap& properties) {
    return {properties.begin(), properties.end()};
}

void append(Parameters& to, Parameters more) {
    std::ranges::move(more, std::back_inserter(to));
}

}  // namespace

Refusal TestServer::command(ClientId client, std::string_view text) {
    auto entries = parse_commands(text);
    if (entries.empty()) return {256, "command not found"};
    auto& name = entries[0].name;
    // Prepared refusals and answers come before the check of rights, so they apply whatever the
    // client may do.
    if (auto refusal = refusals.find(name); refusal != refusals.end()) return refusal->second;
    // Set anew for each command, even if it has none, so that answer does not add the code of an
    // earlier command.
    return_code = text_of(entries[0].params, "return_code");
    if (auto lie = lies.find(name); lie != lies.end()) {
        answer(client, "notify" + name, lie->second);
        return ok;
    }
    CommandCall call{*this, client, entries, entries[0].params};
    // This check comes before all tables and before `records`, so an action runs only after
    // may_ask has agreed.
    if (auto refusal = may_ask(call); refusal.id) return refusal;
    for (auto* actions : {&administration_commands, &answers, &broadcast_commands, &change_commands,
                          &entrance_commands, &file_commands, &group_commands, &log_commands, &music_commands,
                          &people_commands, &permission_commands, &playlist_commands})
        if (auto action = actions->find(name); action != actions->end()) {
            // The first table that knows the name decides. Only actions that succeed are passed to
            // note_command; a refusal returns without it.
            auto refusal = action->second(call);
            if (!refusal.id) note_command(*this, client, entries);
            return refusal;
        }
    // Commands without an action of their own end here. No value means that `records` does not
    // know the command either, an empty name means that there is nothing to answer, and an empty
    // list of rows is reported as no_result.
    auto listed = records.command(entries, author(client));
    if (!listed) return {256, "command not found"};
    if (listed->name.empty()) return ok;
    if (listed->rows.empty()) return no_result;
    answer(client, listed->name, listed->rows);
    return ok;
}

void TestServer::read_command(Peer& peer, const std::string& text) {
    on_command(peer.client, text);
    // Only the first entry is needed here, because it contains the command's name and the return
    // code. command parses the full text again.
    auto first = parse_commands(text.substr(0, text.find('|')));
    if (first.empty()) return;
    auto& params = first[0].params;
    // A prepared answer without rows means silence: the client does not even get the closing
    // "error" command.
    if (auto lie = lies.find(first[0].name); lie != lies.end() && lie->second.empty()) return;
    // A client ID of 0 marks a connection that has not logged in. It can use "clientinit" and
    // nothing else.
    auto refusal = peer.client                     ? command(peer.client, text)
                   : first[0].name == "clientinit" ? log_in(peer, params)
                                                   : Refusal{1, "log in first"};
    Parameters error{{"id", std::to_string(refusal.id)}, {"msg", refusal.text}, {"extra_msg", refusal.extra}};
    if (refusal.permission) error.emplace_back("failed_permid", std::to_string(refusal.permission));
    if (params.contains("return_code")) error.emplace_back("return_code", params["return_code"]);
    // Leaves out fields without a value, such as an unused "extra_msg". The ID of a success stays,
    // because it is the text "0" and not empty.
    std::erase_if(error, [](auto& part) { return part.second.empty(); });
    (void)peer.wire.send_command(build_command_text("error", error), runtime.now());
    touch(peer);
}

// Checks whether the client has proved that it knows the password. If there is no password, that is always
// true.
bool TestServer::proves(const Peer& peer, const std::string& proof, const std::string& password_hash) {
    if (password_hash.empty()) return true;
    // `known` refers to the entry in the map, so the assignment below also stores the key for
    // later calls. The key depends only on the password and the server, but the proof also depends
    // on this connection's transcript.
    auto& known = password_keys[password_hash];
    if (known.empty()) known = password_key(password_hash, lasting_key.public_key());
    return proof == password_proof(known, peer.wire.transcript());
}

// All checks that can refuse the login come before add_made_up_client, so a refused visitor never
// appears in `world.clients`. After that point the login always succeeds.
Refusal TestServer::log_in(Peer& peer, const PropertyMap& params) {
    // read_command sends "clientinit" here and not to command, so a prepared refusal for it needs
    // its own check.
    if (auto refusal = refusals.find("clientinit"); refusal != refusals.end()) return refusal->second;
    auto unique_id = unique_id_of(peer.wire.peer_key());
    // A client that is connected over UDP runs on this computer, because the server listens on 127.0.0.1
    // only.
    bool is_near = !plugs.contains(peer.address);
    const PropertyMap visitor{{"uid", unique_id},
                              {"name", text_of(params, "client_nickname")},
                              {"ip", is_near ? "127.0.0.1" : peer.address.substr(0, peer.address.find(':'))},
                              {"hwid", text_of(params, "client_hwid")}};
    if (auto ban = check_bans(*this, visitor); ban.id) return ban;
    if (security_level_of(peer.wire.peer_key(), number_of(params, "client_key_offset")) <
        world.security_level)
        return {519, "security level too low", std::to_string(world.security_level)};
    std::optional<TemporaryPassword> temporary;
    // Temporary passwords are tried only if the proof does not fit the server's own password. The
    // one that fits is kept, because it also decides the channel below.
    if (auto proof = text_of(params, "client_server_password"); !proves(peer, proof, world.password)) {
        for (auto& password : temporary_passwords(*this))
            if (proves(peer, proof, password.hash)) temporary = password;
        if (!temporary) return {520, "invalid server password"};
    }
    // The new client is not in the list yet. With a maximum of 32, the login is refused when 32
    // clients are present, and made-up clients count too.
    if (world.clients.size() >= number_of(world.server, "virtualserver_maxclients"))
        return {1026, "server is full"};
    auto nickname = text_of(params, "client_nickname");
    if (trim(nickname).empty()) return {1541, "invalid parameter size"};

    // A channel that refuses the client does not end the login, which then falls back to the
    // default channel. The channel of a temporary password is tried last and so wins over the
    // channel that the client asked for.
    auto channel = world.default_channel;
    if (auto name = text_of(params, "client_default_channel"); !name.empty())
        if (auto wanted = world.find_channel(name)) {
            auto password = text_of(world.channels[wanted].properties, "channel_password");
            // admit compares with the stored password, but the client has sent only a proof. So a
            // correct proof passes the stored value on, and a wrong one passes an empty text.
            if (!proves(peer, text_of(params, "client_default_channel_password"), password)) password.clear();
            if (!admit(wanted, password).id) channel = wanted;
        }
    if (temporary && !admit(temporary->channel, temporary->channel_password).id) channel = temporary->channel;

    auto& people = of<People>();
    // The first person with an unknown identity becomes administrator. Because of the short
    // circuit, a known person does not use up this chance. This must come before
    // add_made_up_client, which introduces the person to the server through meet.
    bool administers = !people.ids.contains(unique_id) && !std::exchange(people.administered, true);
    // Channel 0 means that the client does not enter yet. It must first get the greeting and the
    // list of people, and enter follows below.
    auto id = add_made_up_client(nickname, 0, unique_id);
    auto& client = world.clients[id];
    auto& person = people.known[database_id(*this, id)];
    person.properties["client_lastip"] = text_of(visitor, "ip");
    person.hardware_id = text_of(visitor, "hwid");
    if (administers) {
        // The groups are set twice: for the person, and in the client's properties, which
        // add_made_up_client has already filled with the earlier groups.
        person.groups = {administrators};
        client.properties["client_servergroups"] = std::to_string(administrators);
    }
    client.properties["client_version"] = text_of(params, "client_version");
    client.properties["client_platform"] = text_of(params, "client_platform");
    // The server does not check whether the client really has this forum account.
    auto account = parse_json(text_of(params, "client_forum_data")).value_or(Json());
    if (auto number = integer_at(account, "user_id")) {
        client.properties["client_ostforo_id"] = std::to_string(*number);
        client.properties["client_ostforo_name"] = text_at(account, "user_name");
    }
    // From here on, read_command treats the connection as logged in. `speakers` only points to the
    // peer and does not own it, so leave and lost must remove the entry.
    peer.client = id;
    speakers[id] = &peer;

    // The client is already in `world.clients`, so the number of clients in the greeting includes
    // it: the first one reads 1.
    auto greeting = to_parameters(server_row());
    append(greeting, {{"aclid", std::to_string(id)}, {"acn", client.properties["client_nickname"]}});
    tell(id, build_command_text("initserver", greeting));
    show_people(id, [](auto&) { return true; });
    tell_permissions(*this, id);
    enter(id, channel);
    note(*this, "Client Connected", id);
    if (auto token = text_of(params, "client_default_token"); !token.empty())
        // Uses the client's privilege key. If the key is wrong, the client can log in nevertheless.
        (void)command(id, build_command_text("tokenuse", {{"token", token}}));
    return ok;
}

// Tells a client about all people for whom `test` is true. The event marks these people as already present,
// and not as new arrivals.
template <class Test>
void TestServer::show_people(ClientId client, Test test) {
    std::vector<PropertyMap> rows;
    for (auto& [other, someone] : world.clients)
        if (other != client && test(someone)) {
            rows.push_back(someone.introduction());
            // insert keeps values that the introduction already contains. Reason 2 stands for
            // people who were already present, while enter sends 0 for an arrival.
            rows.back().insert({{"cfid", "0"}, {"ctid", someone.properties["cid"]}, {"reasonid", "2"}});
        }
    tell_rows(client, "notifycliententerview", rows);
}

void TestServer::subscribe(ClientId id, ChannelId channel, bool wanted) {
    auto& client = world.clients[id];
    if (client.subscribes_to(channel) == wanted) return;
    // `exceptions` contains the channels where the client differs from its general setting, so a
    // change either removes the channel or adds it. This is correct only because the line above
    // has returned if nothing changes.
    if (!client.exceptions.erase(channel)) client.exceptions.insert(channel);
    if (channel == client.channel) return;  // clients always see their own channel
    tell(id, (wanted ? "notifychannelsubscribed cid=" : "notifychannelunsubscribed cid=") +
                 std::to_string(channel));
    // The client has received no events about these people so far, so it gets all of them now.
    if (wanted) show_people(id, [&](auto& other) { return other.channel == channel; });
}

ClientId TestServer::add_made_up_client(const std::string& nickname, ChannelId channel,
                                        const std::string& unique_id) {
    auto free_name = nickname;
    auto taken = [&](auto& client) {
        return text_of(client.second.properties, "client_nickname") == free_name;
    };
    // `taken` refers to `free_name` and so tests each new candidate. If "Ann" and "Ann1" are
    // present, the next one becomes "Ann2".
    for (int i = 1; std::ranges::any_of(world.clients, taken); ++i) free_name = nickname + std::to_string(i);
    auto& person =
        meet(*this, unique_id.empty() ? unique_id_of("made up: " + free_name) : unique_id, free_name);
    auto database_id = number_of(person.properties, "client_database_id");
    auto id = world.free_client_id();
    auto& properties = world.clients[id].properties;
    properties = {
        {"clid", std::to_string(id)},
        {"client_nickname", free_name},
        {"client_type", "0"},
        {"client_servergroups", listed(server_groups_of(*this, database_id))},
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
    // insert does not overwrite, so the values above win, and the person's record only adds what
    // is missing, such as the database ID.
    properties.insert(person.properties.begin(), person.properties.end());
    if (channel) enter(id, channel);
    return id;
}

// `rows` is a copy, because the return code belongs to this answer and must not get into the
// stored records.
void TestServer::answer(ClientId client, std::string_view name, std::vector<PropertyMap> rows) {
    if (!return_code.empty())
        for (auto& row : rows) row["return_code"] = return_code;
    tell_rows(client, name, rows);
}

void TestServer::tell_rows(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows) {
    // 250 rows become three texts with 100, 100 and 50 rows, each with the command's name. Without
    // rows the loop does not run, and nothing is sent.
    for (std::size_t i = 0; i < rows.size(); i += rows_per_text) {
        Parameters params;
        for (auto row = i; row < std::min(i + rows_per_text, rows.size()); ++row) {
            // The separator stands between rows, so the first row of each text has none.
            if (row != i) params.emplace_back("|", "");
            append(params, to_parameters(rows[row]));
        }
        tell(client, build_command_text(name, params));
    }
}

// The result starts with a space and is added to a finished text, so the values must be escaped
// here. An invoker that is not present, such as 0, is shown as the server.
std::string TestServer::signature(ClientId invoker) const {
    auto found = world.clients.find(invoker);
    if (found == world.clients.end()) return " invokerid=0 invokername=Server";
    auto& properties = found->second.properties;
    return " invokerid=" + std::to_string(invoker) +
           " invokername=" + escape_value(text_of(properties, "client_nickname")) +
           " invokeruid=" + escape_value(text_of(properties, "client_unique_identifier"));
}

// All names are present even if the client is unknown, because Records::command reads them with
// at(), which throws if a name is missing.
PropertyMap TestServer::author(ClientId id) const {
    auto found = world.clients.find(id);
    auto properties = found == world.clients.end() ? PropertyMap() : found->second.properties;
    return {{"name", text_of(properties, "client_nickname")},
            {"uid", text_of(properties, "client_unique_identifier")},
            {"cldbid", text_of(properties, "client_database_id")},
            {"time", std::to_string(wall_time())}};
}

// The counts and times are worked out on a copy at each call, so `world.server` does not contain
// current values for them.
PropertyMap TestServer::server_row() const {
    auto row = world.server;
    row["virtualserver_clientsonline"] = std::to_string(world.clients.size());
    row["virtualserver_channelsonline"] = std::to_string(world.channels.size());
    row["virtualserver_uptime"] = std::to_string(uptime().count());
    row["virtualserver_created"] = std::to_string(started_at);
    return row;
}

WireStatistics TestServer::statistics(ClientId client) const {
    auto speaker = speakers.find(client);
    return speaker == speakers.end() ? WireStatistics() : speaker->second->wire.statistics();
}

// Clients without a connection, such as made-up ones, count from the start of the server.
milliseconds TestServer::connected_time(ClientId client) const {
    auto speaker = speakers.find(client);
    return std::chrono::duration_cast<milliseconds>(
        runtime.now() - (speaker == speakers.end() ? started : speaker->second->since));
}

seconds TestServer::uptime() const {
    return std::chrono::duration_cast<seconds>(runtime.now() - started);
}

// The time comes from the runtime's clock and not from the system's: if `started_at` is 1000 and
// 90 seconds have passed, the result is 1090.
std::int64_t TestServer::wall_time() const {
    return started_at + uptime().count();
}

// Each result is greater than the one before, even within one millisecond. If the last value was
// 100020 and the clock still gives 100020, the result is 100021.
std::int64_t TestServer::message_time() {
    auto running = std::chrono::duration_cast<milliseconds>(runtime.now() - started).count();
    return last_message = std::max(last_message + 1, started_at * 1000 + running);
}

void TestServer::enter(ClientId id, ChannelId channel) {
    auto& client = world.clients[id];
    // The channel is stored twice, as a number for comparisons and as text for events. Both must
    // change together, and before the introduction below is built.
    client.channel = channel;
    client.properties["cid"] = std::to_string(channel);
    client.properties["client_channel_group_id"] =
        std::to_string(channel_group_of(*this, database_id(*this, id), channel));
    Parameters params{{"cfid", "0"}, {"ctid", std::to_string(channel)}, {"reasonid", "0"}};
    append(params, to_parameters(client.introduction()));
    tell_viewers(id, build_command_text("notifycliententerview", params));
    tell_permissions(*this, id);
}

void TestServer::leave(ClientId id, int reason, const std::string& message, ClientId invoker,
                       std::uint64_t ban_time) {
    auto found = world.clients.find(id);
    if (found == world.clients.end()) return;
    // Copied now, because `found` is invalid after the client is erased, and the channel is still
    // needed at the end.
    auto channel = found->second.channel;
    end_broadcasts_of(*this, id);
    note(*this,
         reason == 5   ? "Client Kicked"
         : reason == 6 ? "Client Banned"
                       : "Client Disconnected",
         invoker ? invoker : id,
         {{"client_nickname", text_of(found->second.properties, "client_nickname")}, {"reasonmsg", message}});
    auto text = build_command_text("notifyclientleftview", {{"clid", std::to_string(id)},
                                                            {"cfid", std::to_string(channel)},
                                                            {"ctid", "0"},
                                                            {"reasonid", std::to_string(reason)},
                                                            {"reasonmsg", message}});
    if (ban_time) text += " bantime=" + std::to_string(ban_time);
    // Kicks and bans always name an invoker, so one by the server itself is signed as "Server". An
    // ordinary logout has no signature. This must happen while the client is still in `world`,
    // because it can be its own invoker.
    tell_viewers(id, invoker || reason == 5 || reason == 6 ? text + signature(invoker) : text);
    if (auto speaker = speakers.find(id); speaker != speakers.end()) {
        // The ID is cleared before the connection closes. If lost is then called with this 0, it
        // returns at once, and the client does not leave twice.
        speaker->second->client = 0;
        speaker->second->wire.close(runtime.now());
        touch(*speaker->second);
        speakers.erase(speaker);
    }
    world.clients.erase(id);
    of<Permissions>().told.erase(id);
    // Works only after the client is erased, because a channel that still contains a client is not
    // dropped.
    drop_empty_channel(channel);
}

// A connection has ended without a logout.
void TestServer::lost(ClientId client, const Error& reason) {
    // A connection that never logged in, or that leave has already closed, has no client.
    if (!client) return;
    // Without this entry, leave skips the part that closes the connection, which has already
    // ended.
    speakers.erase(client);
    leave(client, reason.kind == failure::silence ? 3 : 8, "connection lost", 0);
}

void TestServer::move(ClientId id, ChannelId channel, int reason, const std::string& message,
                      ClientId invoker) {
    auto& client = world.clients[id];
    // The new channel is set first, so everything below already sees the client there. `from` is
    // the only memory of the old channel.
    auto from = std::exchange(client.channel, channel);
    if (from == channel) return;
    end_broadcasts_of(*this, id);
    client.properties["cid"] = std::to_string(channel);
    auto group = std::to_string(channel_group_of(*this, database_id(*this, id), channel));
    // exchange stores the new group and returns the old one, so the comparison shows whether the
    // others must hear about a new group.
    bool other_group = std::exchange(client.properties["client_channel_group_id"], group) != group;
    auto news = [&](std::string_view name, Parameters who) {
        append(who, {{"cfid", std::to_string(from)},
                     {"ctid", std::to_string(channel)},
                     {"reasonid", std::to_string(reason)},
                     {"reasonmsg", message}});
        return build_command_text(name, who) + (reason ? signature(invoker) : "");
    };
    const Parameters self{{"clid", std::to_string(id)}};
    // All three texts are built once, after the properties have changed, so that the introduction
    // contains the new channel and group.
    auto moved = news("notifyclientmoved", self), left = news("notifyclientleftview", self),
         entered = news("notifycliententerview", to_parameters(client.introduction()));
    // A client that did not subscribe to the new channel does not know the people there yet, so it
    // gets them before its own move.
    if (!client.subscribes_to(channel))
        show_people(id, [&](auto& other) { return other.channel == channel; });
    for (auto& [viewer, peer] : speakers) {
        auto& other = world.clients[viewer];
        // The moving client needs the extra test, because its own channel has already changed and
        // it may no longer see the old one. Viewers of both channels get the move, viewers of only
        // the old one see the client leave, viewers of only the new one see it enter, and others
        // get nothing.
        bool saw = viewer == id || other.sees(from), sees = other.sees(channel);
        if (saw || sees) tell(viewer, saw && sees ? moved : saw ? left : entered);
    }
    // The client saw the old channel only because it was in it, so that view ends now.
    if (!client.subscribes_to(from)) tell(id, "notifychannelunsubscribed cid=" + std::to_string(from));
    if (other_group)
        tell_viewers(id, "notifyclientchannelgroupchanged clid=" + std::to_string(id) + " cgid=" + group +
                             " cid=" + std::to_string(channel) + signature(0));
    tell_permissions(*this, id);
    // The right to talk is only valid in the channel where the client got it. So a client that enters another
    // channel loses this right. If it has only requested the right, the request ends.
    if (text_of(client.properties, "client_is_talker") == "1" ||
        text_of(client.properties, "client_talk_request") == "1")
        update(id,
               {{"client_is_talker", "0"}, {"client_talk_request", "0"}, {"client_talk_request_msg", ""}});
    drop_empty_channel(from);
}

void TestServer::drop_empty_channel(ChannelId id) {
    auto channel = world.channels.find(id);
    // Does nothing for an unknown channel, so callers can pass any ID. They must take the client
    // out first, or the channel still counts as occupied.
    if (channel == world.channels.end() || !channel->second.gone_when_empty || world.clients_in(id)) return;
    world.remove_channel(id);
    tell_all("notifychanneldeleted cid=" + std::to_string(id) + signature(0));
}

// Only answers whether the channel would accept one more client, and changes nothing. `password`
// must have the same form as the stored one.
Refusal TestServer::admit(ChannelId id, const std::string& password) const {
    auto channel = world.channels.find(id);
    if (channel == world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    if (text_of(properties, "channel_flag_password") == "1" &&
        text_of(properties, "channel_password") != password)
        return {781, "invalid channel password"};
    // The limit counts only if the flag is exactly "0". With a maximum of 5, a channel with 5
    // clients is full.
    if (text_of(properties, "channel_flag_maxclients_unlimited") == "0" &&
        world.clients_in(id) >= number_of(properties, "channel_maxclients"))
        return {777, "channel maxclient or maxfamily reached"};
    return ok;
}

void TestServer::update(ClientId id, Parameters changes) {
    auto* person = find_person(*this, database_id(*this, id));
    for (auto& [key, value] : changes) {
        world.clients[id].properties[key] = value;
        // The person's record takes over only properties that it already has, so states that
        // belong to the connection do not get into it.
        if (person && person->properties.contains(key)) person->properties[key] = value;
    }
    // The ID is added after the loop, so it is part of the event but is not treated as a change.
    changes.insert(changes.begin(), {"clid", std::to_string(id)});
    tell_viewers(id, build_command_text("notifyclientupdated", changes));
}

}  // namespace kq
