/*
 * Keeps a list of the screens and cameras that clients show to their channel, with the viewers of
 * each, and handles the commands about them. A handler typically checks the request, changes the
 * list, sends an order as JSON to the forwarding unit and notifies the clients concerned. What the
 * unit says comes back through the callback in forward_media, which passes it on to the client as
 * a notification. Without a unit the orders are dropped, and the rest works the same.
 */
#include "server/broadcasts.h"

#include "server/rights.h"

namespace kq {
namespace {

const Refusal no_broadcast{1538, "broadcast does not exist"};

Broadcasts& broadcasts(TestServer& server) {
    return server.of<Broadcasts>();
}

// Returns 0 for a client that is not connected, so two such clients compare as if they were in the
// same channel.
ChannelId channel_of(TestServer& server, ClientId client) {
    auto found = server.world.clients.find(client);
    return found == server.world.clients.end() ? 0 : found->second.channel;
}

// Does nothing while there is no unit, so the callers need not check for null.
void tell_unit(TestServer& server, const Json& order) {
    if (auto& unit = broadcasts(server).unit) unit->tell(order);
}

PropertyMap row_of(const Broadcast& broadcast) {
    return {{"sclid", std::to_string(broadcast.client)},
            {"bt", std::to_string(broadcast.type)},
            {"bid", std::to_string(broadcast.id)}};
}

// Tells the client which screens and cameras are shared in its channel. If there are none, the list has one
// empty row.
void tell_list(TestServer& server, ClientId client) {
    std::vector<PropertyMap> rows;
    for (auto& each : broadcasts(server).all)
        if (channel_of(server, each.client) == channel_of(server, client)) rows.push_back(row_of(each));
    // A default Broadcast gives sclid=0, bt=0 and bid=0. No real broadcast has the id 0, because
    // show() increases last_id before it uses it.
    if (rows.empty()) rows.push_back(row_of({}));
    server.tell(client, "notifystreaminfo");  // tells the client to begin a new list
    server.tell_rows(client, "notifybroadcastvideo", rows);
}
void tell_list_in(TestServer& server, ChannelId channel) {
    for (auto& [id, client] : server.world.clients)
        if (client.channel == channel && server.is_real(id)) tell_list(server, id);
}

// The message goes to the client that shows something, not to the viewer.
void tell_viewer(TestServer& server, const Broadcast& broadcast, ClientId viewer, bool joined) {
    server.tell(broadcast.client, build_command_text(joined ? "notifystreamjoined" : "notifystreamleft",
                                                     {{"streamid", std::to_string(broadcast.id)},
                                                      {"clid", std::to_string(viewer)},
                                                      {"clname", server.author(viewer)["name"]}}));
}

// The order needs the id, so it goes out before the element is erased. Erasing invalidates
// `broadcast` and the old end of the list, so callers must not use either afterwards.
void end_broadcast(TestServer& server, std::vector<Broadcast>::iterator broadcast) {
    tell_unit(server, {{"end", std::to_string(broadcast->id)}});
    broadcasts(server).all.erase(broadcast);
}

void stop_watching(TestServer& server, ClientId viewer) {
    // Only the sets of viewers change here, not the list itself, so the loop stays valid. erase()
    // returns 0 for a client that did not watch, and then nobody is told.
    for (auto& each : broadcasts(server).all)
        if (each.viewers.erase(viewer)) {
            tell_unit(server, {{"client", viewer}, {"leave", std::to_string(each.id)}});
            tell_viewer(server, each, viewer, false);
        }
}

Refusal may_show(CommandCall& call, std::uint64_t type) {
    if (auto refusal = may(call, type == 1 ? "b_video_screen" : "b_video_camera"); refusal.id) return refusal;
    auto limit = permission_of(call.server, call.client, "i_video_max_kbps");
    // The limit is in thousands of the unit that the client sends, and -1 means no limit. With a
    // limit of 8000, a bitrate of 8000000 fits and 8000001 does not.
    bool fits = limit == -1 || number_of(call.params, "broadcast_bitrate_max") <= 1000 * std::uint64_t(limit);
    return fits ? ok : missing(call.server, "i_video_max_kbps");
}

// Returns the end of the list if there is none. A client has at most one broadcast of each type,
// because show() reuses the one it finds.
auto own_broadcast(TestServer& server, ClientId client, std::uint64_t type) {
    return std::ranges::find_if(broadcasts(server).all,
                                [&](auto& each) { return each.client == client && each.type == type; });
}

Refusal show(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto type = number_of(params, "type"), ssrc = number_of(params, "ssrc");
    auto& all = broadcasts(server).all;
    auto own = own_broadcast(server, client, type);
    // An ssrc of 0 ends the broadcast. This comes before the check of rights, so a client can
    // still stop after it has lost the right to show. Stopping twice is no error.
    if (ssrc == 0) {
        if (own == all.end()) return ok;
        end_broadcast(server, own);
        tell_list_in(server, channel_of(server, client));
        return ok;
    }
    if (auto refusal = may_show(call, type); refusal.id) return refusal;
    // A repeated command for the same type only replaces the ssrc values below. The id and the
    // viewers stay.
    if (own == all.end()) {
        all.push_back({++broadcasts(server).last_id, client, type, 0, 0, {}});
        // push_back() may move the whole list in memory and always invalidates the old end, so the
        // iterator must be taken again.
        own = all.end() - 1;
    }
    own->ssrc = ssrc;
    own->audio_ssrc = number_of(params, "audio_ssrc");
    auto id = std::to_string(own->id);
    tell_unit(
        server,
        {{"client", client}, {"begin", id}, {"type", type}, {"ssrc", ssrc}, {"sound", own->audio_ssrc}});
    server.tell(client, build_command_text("notifyrtcstreamassignment",
                                           {{"sclid", std::to_string(client)}, {"streamid", id}}));
    tell_list_in(server, channel_of(server, client));
    return ok;
}

// Applies the same rights and limit as show() to a running broadcast. The bitrate is only checked,
// since Broadcast has no field for it.
Refusal configure(CommandCall& call) {
    auto type = number_of(call.params, "bt");
    if (own_broadcast(call.server, call.client, type) == broadcasts(call.server).all.end())
        return no_broadcast;
    return may_show(call, type);
}

Refusal join(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto found = std::ranges::find(broadcasts(server).all, number_of(params, "bid"), &Broadcast::id);
    // A wrong type or another channel gives the same error as an unknown id, so the client does
    // not learn that the broadcast exists elsewhere.
    if (found == broadcasts(server).all.end() || found->type != number_of(params, "bt") ||
        channel_of(server, found->client) != channel_of(server, client))
        return no_broadcast;
    tell_unit(server, {{"client", client}, {"watch", std::to_string(found->id)}});
    // insert() reports whether the viewer is new. A second join sends the order to the unit again,
    // but does not tell the owner twice.
    if (found->viewers.insert(client).second) tell_viewer(server, *found, client, true);
    return ok;
}

Refusal leave(CommandCall& call) {
    auto& [server, client, entries, params] = call;
    auto found = std::ranges::find(broadcasts(server).all, number_of(params, "bid"), &Broadcast::id);
    if (found == broadcasts(server).all.end()) return no_broadcast;
    tell_unit(server, {{"client", client}, {"leave", std::to_string(found->id)}});
    if (found->viewers.erase(client)) tell_viewer(server, *found, client, false);
    return ok;
}

Refusal list(CommandCall& call) {
    tell_list(call.server, call.client);
    return ok;
}

Refusal describe(CommandCall& call) {
    // Only offers go to the unit, and other modes are accepted without effect. The answer does not
    // come from here but later, through the callback in forward_media.
    if (text_of(call.params, "mode") == "offer")
        tell_unit(call.server, {{"client", call.client}, {"offer", text_of(call.params, "sdp")}});
    return ok;
}

Refusal add_candidate(CommandCall& call) {
    if (auto candidate = text_of(call.params, "candidate"); !candidate.empty())
        tell_unit(call.server, {{"client", call.client},
                                {"candidate", candidate},
                                {"line", number_of(call.params, "media_line")}});
    return ok;
}

Refusal reset(CommandCall& call) {
    auto channel = channel_of(call.server, call.client);
    // This sends the "end" and "leave" orders, so the unit gets them before the "reset". The
    // channel's new list goes out last and no longer contains these broadcasts.
    end_broadcasts_of(call.server, call.client);
    tell_unit(call.server, {{"client", call.client}, {"reset", true}});
    tell_list_in(call.server, channel);
    return ok;
}

}  // namespace

void end_broadcasts_of(TestServer& server, ClientId client) {
    stop_watching(server, client);
    auto& all = broadcasts(server).all;
    // end_broadcast() changes the list, so each round searches again and asks for the current end.
    // An end saved before the loop would be invalid after the first erase.
    for (auto type : {0u, 1u})
        if (auto own = own_broadcast(server, client, type); own != all.end()) end_broadcast(server, own);
}

void forward_media(TestServer& server, const std::string& script) {
    // The callback keeps a reference to the server, so the unit must not outlive it. A second call
    // of forward_media replaces the unit. One message may contain an answer, a candidate or both.
    broadcasts(server).unit = std::make_unique<ForwardingUnit>(server.runtime, script, [&server](Json said) {
        auto client = ClientId(integer_at(said, "client").value_or(0));
        if (auto answer = text_at(said, "answer"); !answer.empty())
            server.tell(client, build_command_text("notifyrtcsessiondescription",
                                                   {{"mode", "answer"}, {"sdp", answer}}));
        if (auto candidate = text_at(said, "candidate"); !candidate.empty())
            server.tell(client, build_command_text(
                                    "notifyrtcicecandidate",
                                    {{"media_line", std::to_string(integer_at(said, "line").value_or(0))},
                                     {"candidate", candidate}}));
    });
    // This must follow the assignment above, because tell_unit() drops orders while there is no
    // unit. A loss of 0.05 is sent as 5.
    tell_unit(server, {{"loss", 100 * server.weather.loss}});
}

const Actions broadcast_commands = {{"broadcastvideo", show},         {"broadcastvideoconfigure", configure},
                                    {"broadcastvideojoin", join},     {"broadcastvideoleave", leave},
                                    {"requeststreaminfo", list},      {"rtcicecandidate", add_candidate},
                                    {"rtcsessiondescribe", describe}, {"rtcsessionreset", reset}};

}  // namespace kq
