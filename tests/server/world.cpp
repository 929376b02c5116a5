/*
 * Builds the model of a voice server from JSON and keeps its channel tree consistent. The
 * constructor lays the given configuration over a built-in one, fills `server` with properties as
 * text, and adds the channels recursively. A channel's place is stored only in its properties:
 * "pid" names its parent, and "channel_order" the sibling above it, with 0 for none in both cases.
 * Adding, moving and removing channels therefore all go through `take_from_siblings` or
 * `move_channel`, which also correct the neighbours. Lookups such as `subtree` and `find_channel`
 * follow the same "pid" links.
 */
#include "server/world.h"

#include "base/numbers.h"
#include "base/text.h"
#include "protocol/password.h"

namespace kq {
namespace {

// The group ids 8, 7 and 5 are also the default groups in `server_numbers`. A configuration that
// brings its own groups with other ids has to set the matching "virtualserver_default_..." entries
// under "properties".
const char* usual_world = R"({
  "name": "Talvori test server",
  "welcome": "Welcome! Everything here is made up.",
  "channels": [
    {"name": "Lobby", "default": true, "topic": "Come in"},
    {"name": "Games", "channels": [{"name": "Chess"}]},
    {"name": "Quiet corner"}
  ],
  "serverGroups": [
    {"id": 1, "name": "Query", "type": 2},
    {"id": 3, "name": "Template", "type": 0},
    {"id": 6, "name": "Server Admin", "sort": 10},
    {"id": 7, "name": "Moderator", "sort": 20},
    {"id": 8, "name": "Guest", "sort": 30}
  ],
  "channelGroups": [{"id": 5, "name": "Channel Admin", "sort": 10}, {"id": 7, "name": "Guest", "sort": 30}]
})";

// An empty text counts as missing, so a configuration cannot set such a value to "".
std::string text_or(const Json& object, const char* key, std::string fallback) {
    auto text = text_at(object, key);
    return text.empty() ? fallback : text;
}

// `id` is the name of the id property, "sgid" or "cgid", not a value. A group without a "type"
// gets 1, and a missing id, icon or sort becomes 0.
std::vector<PropertyMap> read_groups(const Json& list, const std::string& id) {
    std::vector<PropertyMap> groups;
    for (auto& group : list)
        groups.push_back({{id, std::to_string(integer_at(group, "id").value_or(0))},
                          {"name", text_at(group, "name")},
                          {"type", std::to_string(integer_at(group, "type").value_or(1))},
                          {"iconid", std::to_string(integer_at(group, "icon").value_or(0))},
                          {"sortid", std::to_string(integer_at(group, "sort").value_or(0))},
                          {"savedb", "1"},
                          {"namemode", "0"},
                          {"n_modifyp", "75"},
                          {"n_member_addp", "75"},
                          {"n_member_removep", "75"}});
    return groups;
}

}  // namespace

PropertyMap ServerClient::introduction() const {
    auto row = properties;
    row.erase("client_meta_data");
    return row;
}

// A missing property and one that is not a number both give 0. For "pid", 0 also means the top
// level, so code that must tell these apart has to check `contains` first, as `move_channel` does.
std::uint64_t number_of(const PropertyMap& map, const std::string& key) {
    auto found = map.find(key);
    return found == map.end() ? 0 : parse_integer<std::uint64_t>(found->second).value_or(0);
}

std::string text_of(const PropertyMap& map, const std::string& key) {
    auto found = map.find(key);
    return found == map.end() ? std::string() : found->second;
}

// The constructor uses this table only to fill gaps, so changing an entry here has no effect on a
// property that the constructor sets itself, such as "virtualserver_maxclients".
const PropertyMap server_numbers = {
    {"virtualserver_maxclients", "4096"},
    {"virtualserver_reserved_slots", "0"},
    {"virtualserver_icon_id", "0"},
    {"virtualserver_hostmessage_mode", "0"},
    {"virtualserver_hostbanner_gfx_interval", "0"},
    {"virtualserver_hostbanner_mode", "0"},
    {"virtualserver_max_upload_total_bandwidth", "-1"},
    {"virtualserver_upload_quota", "-1"},
    {"virtualserver_max_download_total_bandwidth", "-1"},
    {"virtualserver_download_quota", "-1"},
    {"virtualserver_antiflood_points_tick_reduce", "5"},
    {"virtualserver_antiflood_points_needed_command_block", "150"},
    {"virtualserver_antiflood_points_needed_ip_block", "250"},
    {"virtualserver_needed_identity_security_level", "0"},
    {"virtualserver_codec_encryption_mode", "0"},
    {"virtualserver_default_server_group", "8"},
    {"virtualserver_default_channel_group", "7"},
    {"virtualserver_default_channel_admin_group", "5"},
    {"virtualserver_complain_autoban_count", "5"},
    {"virtualserver_complain_autoban_time", "1200"},
    {"virtualserver_complain_remove_time", "3600"},
    {"virtualserver_min_clients_in_channel_before_forced_silence", "100"},
    {"virtualserver_priority_speaker_dimm_modificator", "-18.0"},
    {"virtualserver_channel_temp_delete_delay_default", "0"},
    {"virtualserver_weblist_enabled", "0"},
    {"virtualserver_log_client", "1"},
    {"virtualserver_log_channel", "1"},
    {"virtualserver_log_server", "1"},
    {"virtualserver_log_query", "1"},
    {"virtualserver_log_permissions", "1"},
    {"virtualserver_log_filetransfer", "1"},
};

void World::set_password(const std::string& typed) {
    password = hash_password(typed);
    // The flag is derived from the hash, so the two agree as long as passwords are changed only
    // through this method.
    server["virtualserver_flag_password"] = password.empty() ? "0" : "1";
}

World::World(const Json& config) {
    auto world = *parse_json(usual_world);
    // Replaces whole top-level entries. A configuration with "channels" loses all the built-in
    // channels, but keeps the built-in groups if it does not mention them.
    if (config.is_object()) world.update(config);
    security_level = int(integer_at(world, "securityLevel").value_or(0));
    server = {
        {"virtualserver_name", text_at(world, "name")},
        {"virtualserver_welcomemessage", text_at(world, "welcome")},
        {"virtualserver_hostmessage", text_at(world, "hostMessage")},
        {"virtualserver_hostmessage_mode", std::to_string(integer_at(world, "hostMessageMode").value_or(0))},
        {"virtualserver_unique_identifier", text_or(world, "uniqueId", "dGVzdCBzZXJ2ZXIgaWRlbnQ=")},
        {"virtualserver_version", "1.0"},
        {"virtualserver_platform", "Linux"},
        {"virtualserver_maxclients", std::to_string(integer_at(world, "maxClients").value_or(4096))},
        {"virtualserver_needed_identity_security_level", std::to_string(security_level)},
        {"virtualserver_name_phonetic", ""},
        {"virtualserver_hostbanner_gfx_url", ""},
        {"virtualserver_hostbanner_url", ""},
        {"virtualserver_hostbutton_tooltip", ""},
        {"virtualserver_hostbutton_url", ""},
        {"virtualserver_hostbutton_gfx_url", ""},
    };
    // `insert` skips keys that exist already. With "maxClients" 32, the value stays "32" although
    // the table says "4096".
    server.insert(server_numbers.begin(), server_numbers.end());
    // These entries overwrite the values above. Text is stored as it is, because `dump` would put
    // quotes around it, while a number such as 5 becomes "5". Only the row changes:
    // `security_level` keeps the value read from "securityLevel".
    if (auto properties = member(world, "properties"))
        for (auto& [key, value] : properties->items())
            server[key] = value.is_string() ? value.get<std::string>() : value.dump();
    // Runs after the "properties", so the password decides about "virtualserver_flag_password"
    // even if they contain it.
    set_password(text_at(world, "password"));
    server_groups = read_groups(world["serverGroups"], "sgid");
    channel_groups = read_groups(world["channelGroups"], "cgid");
    add_channels(world["channels"], 0);
    // Without a channel marked as default, the one with the lowest id is used, which is the first
    // in the list. With no channels at all, the default stays 0.
    if (!default_channel && !channels.empty()) default_channel = channels.begin()->first;
}

void World::add_channels(const Json& list, ChannelId parent) {
    // Each call has its own `above`, so sub-channels do not disturb the order of their parent's
    // siblings. In the built-in world, Lobby gets id 1, Games 2, Chess 3 and Quiet corner 4, and
    // Quiet corner's order is 2, not 3.
    ChannelId above = 0;
    for (auto& channel : list) {
        // What counts is whether a limit is given, not its value. A limit of 0 is a real limit,
        // while a missing one gives "-1" and sets the unlimited flag.
        auto limit = integer_at(channel, "maxClients");
        auto channel_password = hash_password(text_at(channel, "password"));
        above = add_channel(parent, {{"channel_order", std::to_string(above)},
                                     {"channel_name", text_at(channel, "name")},
                                     {"channel_topic", text_at(channel, "topic")},
                                     {"channel_description", text_at(channel, "description")},
                                     {"channel_password", channel_password},
                                     {"channel_flag_password", channel_password.empty() ? "0" : "1"},
                                     {"channel_flag_permanent", "1"},
                                     {"channel_flag_default", flag_at(channel, "default") ? "1" : "0"},
                                     {"channel_flag_maxclients_unlimited", limit ? "0" : "1"},
                                     {"channel_maxclients", std::to_string(limit.value_or(-1))},
                                     {"channel_needed_talk_power",
                                      std::to_string(integer_at(channel, "neededTalkPower").value_or(0))}});
        // If several channels are marked, the last one visited wins, and sub-channels are visited
        // after their parent.
        if (flag_at(channel, "default")) default_channel = above;
        if (auto below = member(channel, "channels")) add_channels(*below, above);
    }
}

ChannelId World::add_channel(ChannelId parent, PropertyMap properties) {
    auto id = ++last_channel;
    PropertyMap defaults{{"cid", std::to_string(id)},
                         {"channel_order", "0"},
                         {"channel_codec", "4"},
                         {"channel_codec_quality", "10"},
                         {"channel_codec_is_unencrypted", "0"},
                         {"channel_flag_default", "0"},
                         {"channel_flag_password", "0"},
                         {"channel_flag_permanent", "0"},
                         {"channel_flag_semi_permanent", "0"},
                         {"channel_flag_maxclients_unlimited", "1"},
                         {"channel_flag_maxfamilyclients_unlimited", "1"},
                         {"channel_flag_maxfamilyclients_inherited", "0"},
                         {"channel_maxclients", "-1"},
                         {"channel_maxfamilyclients", "-1"},
                         {"channel_needed_talk_power", "0"},
                         {"channel_icon_id", "0"}};
    // `merge` adds only the keys that are missing, so the caller's values win over the defaults.
    properties.merge(defaults);
    // Read before the next line moves the properties away.
    auto order = number_of(properties, "channel_order");
    channels[id].properties = std::move(properties);
    // Sets "pid" and puts the channel into the list of its siblings. The properties have to be
    // stored by then, because `move_channel` works on `channels`.
    move_channel(id, parent, order);
    return id;
}

// Removes a channel from the order of its siblings, which have the same parent. They form a linked list: each
// channel's "channel_order" is the id of the channel above it.
void World::take_from_siblings(ChannelId id) {
    auto& properties = channels[id].properties;
    // A channel without a "pid" has just been created and is not in any list yet.
    if (!properties.contains("pid")) return;
    // The sibling below takes over the order of the channel that goes. For siblings 1, 2 and 4
    // with the orders 0, 1 and 2, taking out 2 gives 4 the order 1. The channel's own "pid" and
    // order stay as they were, so the caller has to overwrite them or erase the channel.
    for (auto& [other, channel] : channels)
        if (other != id && text_of(channel.properties, "pid") == properties["pid"] &&
            number_of(channel.properties, "channel_order") == id)
            channel.properties["channel_order"] = properties["channel_order"];
}

void World::move_channel(ChannelId id, ChannelId parent, ChannelId order) {
    // Has to come first. To move 4 directly below 1 among the siblings 1, 2 and 4, the loop gives
    // 2 the order 4. If 4 were taken out only afterwards, 2 would inherit the old order of 4,
    // which is 2, and so point to itself.
    take_from_siblings(id);
    // The sibling that has been below `order` now comes below the moved channel. With an order of
    // 0, this is the parent's first channel.
    for (auto& [other, channel] : channels)
        if (other != id && channel.properties.contains("pid") &&
            number_of(channel.properties, "pid") == parent &&
            number_of(channel.properties, "channel_order") == order)
            channel.properties["channel_order"] = std::to_string(id);
    // Sub-channels move along without a change, because they refer to this channel by its id.
    channels[id].properties["pid"] = std::to_string(parent);
    channels[id].properties["channel_order"] = std::to_string(order);
}

void World::remove_channel(ChannelId id) {
    // The siblings are corrected while the channel's own properties still exist. Clients in the
    // removed channels and `default_channel` are not changed here.
    take_from_siblings(id);
    for (auto below : subtree(id)) channels.erase(below);
}

std::vector<ChannelId> World::subtree(ChannelId id) const {
    std::vector<ChannelId> found{id};
    // `found` grows during the loop, which thereby reaches channels at every depth, parents before
    // their children. It uses an index because `push_back` can invalidate iterators. The links
    // must not form a circle, or the loop would not end.
    for (std::size_t i = 0; i < found.size(); ++i)
        for (auto& [other, channel] : channels)
            if (number_of(channel.properties, "pid") == found[i]) found.push_back(other);
    return found;
}

ChannelId World::find_channel(std::string_view name) const {
    if (name.starts_with('/')) {
        auto id = parse_integer<ChannelId>(name.substr(1)).value_or(0);
        return channels.contains(id) ? id : 0;
    }
    auto steps = split(name, '/');
    // Compares the path from its last step upwards. For "Games/Chess", channel 3 matches "Chess",
    // then its parent 2 matches "Games", and no step is left. The path may start below the top
    // level, and among several matches the lowest id wins.
    for (auto& [id, channel] : channels) {
        auto at = id;
        auto step = steps.rbegin();
        // `at` becomes 0 above the top level, so a path with more steps than the channel has
        // ancestors does not match. `at()` relies on every parent being present, which holds
        // because `remove_channel` erases whole subtrees.
        while (at && step != steps.rend() && text_of(channels.at(at).properties, "channel_name") == *step) {
            at = number_of(channels.at(at).properties, "pid");
            ++step;
        }
        if (step == steps.rend()) return id;
    }
    // A single step that matches no name is tried as an id, so "12" becomes "/12". The slash makes
    // the second call return early, so there is no further recursion.
    return steps.size() == 1 ? find_channel("/" + std::string(name)) : 0;
}

std::size_t World::clients_in(ChannelId id) const {
    // Counts only clients directly in this channel, not those in its sub-channels. Simulated
    // clients count too.
    return std::size_t(
        std::ranges::count_if(clients, [&](auto& client) { return client.second.channel == id; }));
}

ClientId World::free_client_id() {
    // The counter has 16 bits and goes from 65535 to 0, which is skipped because it means "not
    // logged in". Ids still in use are skipped too, so at least one has to be free. The id of a
    // client that has left is not given out again until the counter has come round.
    do ++last_client;
    while (!last_client || clients.contains(last_client));
    return last_client;
}

}  // namespace kq
