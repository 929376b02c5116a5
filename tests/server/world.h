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
    PropertyMap properties;  // cid, pid, channel_order, channel_name, ...
    bool gone_when_empty = false;
};

struct ServerClient {
    ChannelId channel = 0;
    PropertyMap properties;  // clid, client_nickname, ...

    // What other clients are told about this one without asking. Its meta data is left out: they get it when
    // it changes, or when they ask.
    PropertyMap introduction() const;

    // Clients see the people in their own channel and in channels to which they have subscribed. `exceptions`
    // are the channels for which `subscribes_to_all` does not hold.
    bool subscribes_to_all = true;
    std::set<ChannelId> exceptions;
    bool subscribes_to(ChannelId id) const { return exceptions.contains(id) != subscribes_to_all; }
    bool sees(ChannelId id) const { return id == channel || subscribes_to(id); }
};

// The numeric properties of a server, with their default values.
extern const PropertyMap server_numbers;

// The channels, clients and groups of the server, as records like those that the protocol sends. Nothing here
// tells clients about changes.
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

    PropertyMap server;    // virtualserver_name, ...
    std::string password;  // hashed; "" = none
    void set_password(const std::string& typed);
    int security_level = 0;
    std::map<ChannelId, ServerChannel> channels;
    std::map<ClientId, ServerClient> clients;
    std::vector<PropertyMap> server_groups, channel_groups;

    ChannelId default_channel = 0;

    // Adds a channel below the sibling that "channel_order" names.
    ChannelId add_channel(ChannelId parent, PropertyMap properties);
    void move_channel(ChannelId id, ChannelId parent, ChannelId order);
    void remove_channel(ChannelId id);
    std::vector<ChannelId> subtree(ChannelId id) const;  // begins with the channel itself
    // "/12" is an id, "Games/Chess" a path in the tree, "Chess" any channel with that name. "12" is a name,
    // too, or else an id. Returns 0 when there is no such channel.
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
