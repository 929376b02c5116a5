#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "protocol/command.h"

namespace kq {

using ClientId = std::uint16_t;
using ChannelId = std::uint64_t;

struct ServerChannel {
    PropertyMap properties;  // cid, pid, channel_order, channel_name and more
    bool gone_when_empty = false;
};

struct ServerClient {
    ChannelId channel = 0;
    PropertyMap properties;  // clid, client_nickname and more

    // Returns the properties that other clients get when they first see this client. The client's meta data
    // are not among them: other clients get these only when they change, or on request.
    PropertyMap introduction() const;

    // A client sees the people in its own channel and in all channels to which it has subscribed. If
    // `subscribes_to_all` is true, it has subscribed to all channels except `exceptions`. If it is false, the
    // client has subscribed only to `exceptions`.
    bool subscribes_to_all = true;
    std::set<ChannelId> exceptions;
    bool subscribes_to(ChannelId id) const { return exceptions.contains(id) != subscribes_to_all; }
    bool sees(ChannelId id) const { return id == channel || subscribes_to(id); }
};

// The numeric properties of a server, with their default values.
extern const PropertyMap server_numbers;

// Stores the server's channels, clients and groups, in the form in which the protocol sends them. It does not
// tell clients about changes.
struct World {
    // The configuration:
    // {"name", "welcome", "hostMessage", "hostMessageMode", "password", "maxClients", "securityLevel",
    //  "channels": [{"name", "default", "topic", "description", "password", "maxClients", "neededTalkPower",
    //                "channels": [...]}],
    //  "serverGroups": [{"id", "name", "icon", "sort"}], "channelGroups": [...],
    //  "files": {"folder", "quota", "diskSpace"}, the last two in bytes,
    //  "properties": {"virtualserver_hostbanner_gfx_url": ...},
    //  "formerVisitors": 2500 (people in the database who never come),
    //  "refusals": {"clientkick": {"id", "text", "extra", "permission"}}}
    explicit World(const Json& config);

    PropertyMap server;    // virtualserver_name and more
    std::string password;  // hashed; "" = no password
    void set_password(const std::string& typed);
    int security_level = 0;
    std::map<ChannelId, ServerChannel> channels;
    std::map<ClientId, ServerClient> clients;
    std::vector<PropertyMap> server_groups, channel_groups;

    ChannelId default_channel = 0;

    // Adds a channel. The property "channel_order" names the channel above it.
    ChannelId add_channel(ChannelId parent, PropertyMap properties);
    void move_channel(ChannelId id, ChannelId parent, ChannelId order);
    void remove_channel(ChannelId id);
    std::vector<ChannelId> subtree(ChannelId id) const;  // the channel and all below it
    // Finds a channel by its name ("Chess"), its path ("Games/Chess") or its id ("/12"). An id also works
    // without the "/", unless a channel has the name "12". Returns 0 if there is no such channel.
    ChannelId find_channel(std::string_view name) const;
    std::size_t clients_in(ChannelId id) const;

    ClientId free_client_id();

  private:
    void add_channels(const Json& list, ChannelId parent);
    void take_from_siblings(ChannelId id);

    ChannelId last_channel = 0;
    ClientId last_client = 0;
};

std::uint64_t number_of(const PropertyMap& map, const std::string& key);  // 0 when the property is missing
std::string text_of(const PropertyMap& map, const std::string& key);

}  // namespace kq
