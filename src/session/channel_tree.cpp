#include "session/channel_tree.h"

#include <algorithm>
#include <array>
#include <optional>
#include <ranges>
#include <span>
#include <tuple>
#include <unordered_map>

#include "base/numbers.h"
#include "base/text.h"
#include "session/channel_order.h"
#include "session/client_kind.h"
#include "session/publication.h"
#include "session/session.h"

namespace kq {
namespace {

// Channels that lie deeper are shown beside their parent: pages and JSON readers have a limit too.
constexpr int deepest_level = 50;

struct Group {
    std::string name;
    std::uint32_t icon_id = 0;
    std::int64_t sort_id = 0;
    std::int64_t name_mode = 0;  // 1 = before the nickname, 2 = after it
    bool operator==(const Group&) const = default;
};
using Groups = std::unordered_map<std::int64_t, Group>;

Groups read_groups(const RecordList& records) {
    Groups groups;
    for (const auto& [id, properties, revision] : records)
        if (id > 0)
            groups[id] = {prop_text(properties, "name"), std::uint32_t(prop_signed(properties, "iconid")),
                          prop_int(properties, "sortid"), prop_int(properties, "namemode")};
    return groups;
}

// The words in "flags", one bit each.
constexpr std::array channel_words = {"own-channel", "password", "moderated", "full"};
constexpr std::array client_words = {
    "self", "can-talk",    "is-talker",    "talk-request", "talking",     "whispering", "channel-commander",
    "away", "input-muted", "output-muted", "camera-live",  "screen-live", "recording"};
enum ChannelBit { own_channel = 1, password = 2, moderated = 4, full = 8 };
enum ClientBit {
    self = 1 << 0,
    can_talk = 1 << 1,
    is_talker = 1 << 2,
    talk_request = 1 << 3,
    talking = 1 << 4,
    whispering = 1 << 5,
    channel_commander = 1 << 6,
    away = 1 << 7,
    input_muted = 1 << 8,
    output_muted = 1 << 9,
    camera_live = 1 << 10,
    screen_live = 1 << 11,
    recording = 1 << 12,
};

void append_words(Json& flags, std::span<const char* const> words, unsigned bits) {
    for (std::size_t i = 0; i < words.size(); ++i)
        if (bits >> i & 1) flags.push_back(words[i]);
}

struct Node {
    std::string id;
    Json json;                          // as the pages know it, without "children"
    std::vector<const Node*> children;  // never for a client
    std::vector<const Node*> next_children;
    std::size_t position = 0;  // of a channel in State::order, of a client in the order of arrival
    bool is_client = false;
};

// Everything besides the record itself that the look of a node depends on. As long as it stays, the node
// stays.
struct Look {
    std::uint64_t revision = 0;
    std::uint64_t context = 0;  // changes with the groups and the server's unique id
    std::int64_t parent = 0;
    std::int64_t needed_talk_power = 0;
    unsigned bits = 0;
    bool operator==(const Look&) const = default;
};

struct Client {
    Node node;
    std::uint64_t round = 0;  // the last update that has shown it
    std::uint64_t revision = 0;
    Look look;

    std::int64_t cid = 0, kind = 0, talk_power = 0;
    std::string lower_name;
    unsigned bits = 0;  // those that the record alone decides
    bool says_talking = false;
};

struct Channel {
    Node node;
    std::uint64_t round = 0;
    std::uint64_t revision = 0;
    Look look;

    std::int64_t cid = 0, parent_id = 0, order = 0, needed_talk_power = 0;
    std::string lower_name;
    bool has_password = false;
    std::optional<std::int64_t> most_clients, most_family_clients;  // none = no limit
    bool inherits_family_limit = false;

    // Found anew by each update.
    Channel* parent = nullptr;  // null = there is none
    Channel* host = nullptr;    // whose children list it stands in; null = the server's
    std::vector<Channel*> below;
    std::vector<Client*> clients;
    std::int64_t family = 0;  // clients in it and below it
    std::optional<std::int64_t> family_limit;
    bool ends_loop = false;  // its parent lies below it
    int level = 0;
    bool placed = false;
};

void read_channel(Channel& channel, const PropertyMap& record) {
    channel.parent_id = channel_parent_id(record);
    channel.order = prop_int(record, "channel_order");
    channel.needed_talk_power = prop_int(record, "channel_needed_talk_power");
    channel.lower_name = lower(prop_text(record, "channel_name"));
    channel.has_password = prop_flag(record, "channel_flag_password");

    channel.most_clients.reset();
    if (!prop_flag(record, "channel_flag_maxclients_unlimited") &&
        (record.contains("channel_flag_maxclients_unlimited") || record.contains("channel_maxclients")))
        if (auto most = prop_int(record, "channel_maxclients"); most >= 0) channel.most_clients = most;

    channel.most_family_clients.reset();
    channel.inherits_family_limit = false;
    if (prop_flag(record, "channel_flag_maxfamilyclients_unlimited")) return;
    channel.inherits_family_limit = prop_flag(record, "channel_flag_maxfamilyclients_inherited");
    auto most = parse_integer(prop_text(record, "channel_maxfamilyclients"));
    if (!channel.inherits_family_limit && most && *most >= 0) channel.most_family_clients = *most;
}

void read_client(Client& client, const PropertyMap& record) {
    client.cid = prop_int(record, "cid");
    client.kind = client_type_exact(record);
    client.talk_power = prop_int(record, "client_talk_power");
    client.lower_name = lower(prop_text(record, "client_nickname"));
    client.says_talking = prop_flag(record, "client_flag_talking");
    client.bits = 0;
    for (auto [key, bit] : {std::pair("client_is_talker", is_talker),
                            {"client_talk_request", talk_request},
                            {"client_is_channel_commander", channel_commander},
                            {"client_away", away},
                            {"client_input_muted", input_muted},
                            {"client_output_muted", output_muted},
                            {"client_is_recording", recording}})
        if (prop_flag(record, key)) client.bits |= bit;
}

Json text_or_null(std::string_view text) {
    return text.empty() ? Json() : Json(text);
}

Json remote_icon(std::uint32_t icon_id, const std::string& server_uid) {
    return {{"iconId", icon_id}, {"serverUniqueId", server_uid}};
}

// A top-level channel may be a decoration: "[cspacer]Lobby" is the centred text "Lobby".
struct Spacer {
    std::string_view alignment;
    std::string_view text;
};
std::optional<Spacer> read_spacer(std::string_view name) {
    auto end = name.find(']');
    if (!name.starts_with('[') || end == name.npos) return {};
    auto inner = name.substr(1, end - 1);
    auto text = name.substr(end + 1);
    switch (auto at = inner.find("spacer"); at == 0 ? 'l' : at == inner.npos ? ' ' : inner.front()) {
        case '*':
            return Spacer{"repetitive", text};
        case 'c':
            return Spacer{"center", text};
        case 'l':
            return Spacer{"left", text};
        case 'r':
            return Spacer{"right", text};
        default:
            return {};
    }
}

}  // namespace

struct ChannelTree::State {
    std::uint64_t round = 0;
    std::uint64_t context = 0;
    std::string server_uid;
    Groups server_groups, channel_groups;
    std::uint64_t server_groups_revision = 0, channel_groups_revision = 0;

    Node root{.id = "server-root"};
    std::unordered_map<std::int64_t, Channel> channels;
    std::unordered_map<std::int64_t, Client> clients;
    std::vector<Channel*> order;  // as displayed, parents before children

    std::vector<const Node*> changed;
    std::vector<std::string> removed;

    void follow_context(const Session& session) {
        bool differs = std::exchange(server_uid, session.server_uid) != session.server_uid;
        auto follow = [&](Groups& groups, std::uint64_t& revision, const RecordList& records) {
            if (std::exchange(revision, records.revision()) == records.revision()) return;
            auto next = read_groups(records);
            differs |= next != groups;
            groups = std::move(next);
        };
        follow(server_groups, server_groups_revision, session.server_groups);
        follow(channel_groups, channel_groups_revision, session.channel_groups);
        if (differs) ++context;
    }

    Channel* find_channel(std::int64_t cid) {
        auto found = channels.find(cid);
        return found == channels.end() || found->second.round != round ? nullptr : &found->second;
    }

    // Every channel with its parent, its siblings and its clients.
    std::vector<Channel*> sort_records(const Session& session) {
        std::vector<Channel*> all;
        for (const auto& [cid, record, revision] : session.channels) {
            if (cid == 0) continue;
            Channel& channel = channels[cid];
            if (channel.node.id.empty()) {
                channel.node.id = "ch-" + std::to_string(cid);
                channel.cid = cid;
            }
            if (std::exchange(channel.revision, revision) != revision) read_channel(channel, record);
            channel.round = round;
            channel.parent = channel.host = nullptr;
            channel.below.clear();
            channel.clients.clear();
            channel.placed = channel.ends_loop = false;
            all.push_back(&channel);
        }
        for (Channel* channel : all) {
            channel->parent = find_channel(channel->parent_id);
            if (channel->parent == channel) channel->parent = nullptr;
            if (channel->parent) channel->parent->below.push_back(channel);
        }
        for (const auto& [clid, record, revision] : session.clients) {
            Client& client = clients[clid];
            if (client.node.id.empty()) {
                client.node.id = "u-" + std::to_string(clid);
                client.node.is_client = true;
            }
            if (std::exchange(client.revision, revision) != revision) read_client(client, record);
            Channel* channel = is_shown_kind(client.kind) ? find_channel(client.cid) : nullptr;
            if (!channel) continue;
            client.round = round;
            client.node.position = channel->clients.size();
            channel->clients.push_back(&client);
        }
        return all;
    }

    static void sort_siblings(std::vector<Channel*>& siblings) {
        if (siblings.size() < 2) return;
        std::vector<Sibling> keys;
        for (Channel* channel : siblings) keys.push_back({channel->cid, channel->order, channel->lower_name});
        std::vector<Channel*> sorted;
        for (auto i : display_order(keys)) sorted.push_back(siblings[i]);
        siblings = std::move(sorted);
    }

    // Gives each channel its place, from the top to the bottom, and each list its next children.
    void place_channels(const std::vector<Channel*>& all) {
        order.clear();
        root.next_children.clear();
        std::vector<Channel*> open;
        auto open_below = [&](std::vector<Channel*>& siblings) {
            sort_siblings(siblings);
            open.insert(open.end(), siblings.rbegin(), siblings.rend());
        };
        auto place_open = [&] {
            while (!open.empty()) {
                Channel& channel = *open.back();
                open.pop_back();
                if (channel.placed) continue;
                channel.placed = true;
                channel.node.position = order.size();
                order.push_back(&channel);

                Channel* parent = channel.parent;
                channel.ends_loop = parent && !parent->placed;
                channel.host = !parent || channel.ends_loop    ? nullptr
                               : parent->level < deepest_level ? parent
                                                               : parent->host;
                channel.level = channel.host ? channel.host->level + 1 : 1;
                (channel.host ? channel.host->node : root).next_children.push_back(&channel.node);

                std::ranges::sort(channel.clients, [](const Client* a, const Client* b) {
                    return std::tie(b->talk_power, a->lower_name, a->node.position) <
                           std::tie(a->talk_power, b->lower_name, b->node.position);
                });
                channel.node.next_children.clear();
                for (Client* client : channel.clients) channel.node.next_children.push_back(&client->node);
                open_below(channel.below);
            }
        };
        std::vector<Channel*> top;
        std::ranges::copy_if(all, std::back_inserter(top), [](Channel* channel) { return !channel->parent; });
        open_below(top);
        place_open();
        // Channels whose parents form a loop: the first one of each loop goes to the top.
        for (Channel* channel : all)
            if (!channel->placed) {
                open.push_back(channel);
                place_open();
            }
    }

    void count_families() {
        for (Channel* channel : order) channel->family = std::int64_t(channel->clients.size());
        for (Channel* channel : std::views::reverse(order))
            if (channel->parent && !channel->ends_loop) channel->parent->family += channel->family;
        for (Channel* channel : order) {
            channel->family_limit = channel->most_family_clients;
            if (!channel->inherits_family_limit) continue;
            Channel* giver = channel->parent;
            if (channel->ends_loop)
                while (giver != channel && giver->inherits_family_limit) giver = giver->parent;
            if (giver)
                channel->family_limit = channel->ends_loop ? giver->most_family_clients : giver->family_limit;
        }
    }

    Json channel_json(const Channel& channel, const PropertyMap& record, unsigned bits) const {
        auto name = prop_text(record, "channel_name");
        auto spacer = channel.parent_id == 0 ? read_spacer(name) : std::nullopt;
        auto shown_name = spacer ? std::string(spacer->text) : name;
        Json flags = Json::array(), icons = Json::array();
        if (spacer) flags = {"spacer", "align-" + std::string(spacer->alignment)};
        append_words(flags, channel_words, bits);
        if (auto icon = std::uint32_t(prop_signed(record, "channel_icon_id"));
            icon != 0 && !server_uid.empty())
            icons.push_back(remote_icon(icon, server_uid));
        return {{"id", channel.node.id},
                {"type", "channel"},
                {"name", shown_name},
                {"parentId", channel.host ? channel.host->node.id : root.id},
                {"icon", spacer ? Json() : Json("channel")},
                {"flags", std::move(flags)},
                {"meta",
                 {{"cid", std::to_string(channel.cid)},
                  {"parent", std::to_string(channel.parent_id)},
                  {"order", std::to_string(channel.order)},
                  {"rawName", name},
                  {"displayName", shown_name},
                  {"alignment", spacer ? Json(spacer->alignment) : Json()},
                  {"trailingIcons", std::move(icons)}}}};
    }

    // The badges beside a client: his server groups by their rank, his channel group, his own icon.
    Json client_icons(const PropertyMap& record, const std::vector<std::int64_t>& group_ids,
                      const Group* channel_group) const {
        Json icons = Json::array();
        if (server_uid.empty()) return icons;
        std::vector<std::tuple<std::int64_t, std::int64_t, const Group*>> ranked;
        for (auto id : group_ids)
            if (auto group = server_groups.find(id); group != server_groups.end())
                ranked.emplace_back(group->second.sort_id, id, &group->second);
        std::ranges::sort(ranked);
        if (channel_group) ranked.emplace_back(0, 0, channel_group);
        for (const auto& [sort_id, id, group] : ranked) {
            if (group->icon_id == 0) continue;
            icons.push_back(remote_icon(group->icon_id, server_uid));
            icons.back()["title"] = group->name;
        }
        if (auto own = std::uint32_t(prop_signed(record, "client_icon_id")))
            icons.push_back(remote_icon(own, server_uid));
        return icons;
    }

    Json client_json(const Client& client, const PropertyMap& record, const Look& look) const {
        Json group_texts = Json::array();
        std::vector<std::int64_t> group_ids;
        for (auto piece : split(prop_text(record, "client_servergroups"), ',')) {
            if (piece = trim(piece); piece.empty()) continue;
            group_texts.push_back(piece);
            if (auto id = parse_integer(piece)) group_ids.push_back(*id);
        }
        auto channel_group = channel_groups.find(prop_int(record, "client_channel_group_id"));
        const Group* in_channel = channel_group == channel_groups.end() ? nullptr : &channel_group->second;

        std::string before, after;
        auto decorate = [&](const Group& group) {
            if (group.name_mode == 1) before += (before.empty() ? "[" : " ") + group.name;
            if (group.name_mode == 2) after += (after.empty() ? " [" : " ") + group.name;
        };
        for (auto id : group_ids)
            if (auto group = server_groups.find(id); group != server_groups.end()) decorate(group->second);
        if (in_channel) decorate(*in_channel);

        auto nickname = prop_text(record, "client_nickname");
        auto away_message = look.bits & away ? prop_text(record, "client_away_message") : "";
        auto name = before + (before.empty() ? "" : "] ") + nickname + after + (after.empty() ? "" : "]");
        if (auto message = trim(away_message); !message.empty())
            name.append(" (").append(message).append(")");

        auto kind = client.kind == 4 ? "bot" : "user";
        auto trimmed = [&](const char* key) { return text_or_null(trim(prop_text(record, key))); };
        // Written member by member, which is three times as fast as a braced list: there are thousands of
        // these.
        Json json;
        json["id"] = client.node.id;
        json["type"] = kind;
        json["name"] = std::move(name);
        json["parentId"] = "ch-" + std::to_string(look.parent);
        json["icon"] = kind;
        append_words(json["flags"] = Json::array(), client_words, look.bits);
        Json& meta = json["meta"];
        meta["clid"] = prop_int(record, "clid");
        meta["cid"] = look.parent;
        meta["uid"] = trimmed("client_unique_identifier");
        meta["nickname"] = std::move(nickname);
        meta["avatarHash"] = trimmed("client_flag_avatar");
        meta["serverGroups"] = std::move(group_texts);
        meta["talkPower"] = client.talk_power;
        meta["neededTalkPower"] = look.needed_talk_power;
        meta["isSelf"] = bool(look.bits & self);
        meta["canTalk"] = bool(look.bits & can_talk);
        meta["talking"] = bool(look.bits & talking);
        meta["talkRequestMessage"] = text_or_null(prop_text(record, "client_talk_request_msg"));
        meta["awayMessage"] = text_or_null(away_message);
        meta["country"] = trimmed("client_country");
        meta["activity"] = parse_activity_meta(prop_text(record, "client_meta_data"));
        meta["trailingIcons"] = client_icons(record, group_ids, in_channel);
        return json;
    }

    // Each returns whether the node looks different now.

    bool show_root(const Session& session) {
        Json meta;
        if (auto icon = std::uint32_t(session.icon_id); icon != 0 && !server_uid.empty())
            meta = {{"remoteIcon", remote_icon(icon, server_uid)},
                    {"trailingIcons", Json::array({remote_icon(icon, server_uid)})}};
        return replace(root, {{"id", root.id},
                              {"type", "server"},
                              {"name", session.server_name.empty() ? session.address : session.server_name},
                              {"parentId", nullptr},
                              {"icon", "server"},
                              {"meta", std::move(meta)}});
    }

    bool show_channel(const Session& session, Channel& channel) {
        auto over = [](std::int64_t count, std::optional<std::int64_t> limit) {
            return limit && count >= *limit;
        };
        unsigned bits = 0;
        if (channel.cid == session.own_cid) bits |= own_channel;
        if (channel.has_password) bits |= password;
        if (channel.needed_talk_power > 0) bits |= moderated;
        if (over(std::int64_t(channel.clients.size()), channel.most_clients) ||
            over(channel.family, channel.family_limit))
            bits |= full;
        Look look{channel.revision, context, channel.host ? channel.host->cid : 0, 0, bits};
        if (std::exchange(channel.look, look) == look) return false;
        return replace(channel.node, channel_json(channel, *session.channels.find(channel.cid), bits));
    }

    bool show_client(const Session& session, std::int64_t clid, Client& client, const Channel& channel,
                     bool user_hears_nothing) {
        unsigned bits = client.bits;
        if (clid == session.own_clid) {
            bits = self | (bits & ~unsigned(input_muted | output_muted));
            if (session.input_muted) bits |= input_muted;
            if (session.output_muted) bits |= output_muted;
        }
        if (client.kind == 4 || client.talk_power >= channel.needed_talk_power || bits & is_talker)
            bits |= can_talk;
        bool heard = bits & self || (session.own_cid > 0 && session.own_cid == channel.cid);
        if ((session.talking.contains(clid) || client.says_talking) && bits & can_talk && heard &&
            !(bits & output_muted) && !user_hears_nothing)
            bits |= talking;
        if (session.whispering.contains(clid)) bits |= whispering;
        if (session.camera_live.contains(clid)) bits |= camera_live;
        if (session.screen_live.contains(clid)) bits |= screen_live;
        Look look{client.revision, context, channel.cid, channel.needed_talk_power, bits};
        if (std::exchange(client.look, look) == look) return false;
        return replace(client.node, client_json(client, *session.clients.find(clid), look));
    }

    static bool replace(Node& node, Json json) {
        if (node.json == json) return false;
        node.json = std::move(json);
        return true;
    }

    void update(const Session& session) {
        ++round;
        changed.clear();
        removed.clear();
        follow_context(session);
        place_channels(sort_records(session));
        count_families();

        auto note = [&](Node& node, bool differs) {
            if (node.children != node.next_children) {
                node.children.swap(node.next_children);
                differs = true;
            }
            if (differs) changed.push_back(&node);
        };
        note(root, show_root(session));
        for (Channel* channel : order) note(channel->node, show_channel(session, *channel));
        bool user_hears_nothing = own_client_muted_flag(session);
        for (auto& [clid, client] : clients)
            if (client.round == round)
                note(client.node,
                     show_client(session, clid, client, channels.at(client.cid), user_hears_nothing));

        // Last of all: until here the old lists of children pointed to them.
        auto remove_unseen = [&](auto& nodes) {
            std::erase_if(nodes, [&](auto& entry) {
                if (entry.second.round == round) return false;
                if (!entry.second.node.json.is_null()) removed.push_back(entry.second.node.id);
                return true;
            });
        };
        remove_unseen(channels);
        remove_unseen(clients);
    }
};

ChannelTree::ChannelTree() : state(std::make_unique<State>()) {}
ChannelTree::~ChannelTree() = default;

void ChannelTree::update(const Session& session) {
    state->update(session);
}

bool ChannelTree::update_talking(const Session& session, std::int64_t clid) {
    auto client = state->clients.find(clid);
    if (client == state->clients.end()) return false;
    state->show_client(session, clid, client->second, state->channels.at(client->second.cid),
                       own_client_muted_flag(session));
    return true;
}

Json ChannelTree::changes() const {
    if (state->changed.empty() && state->removed.empty()) return nullptr;
    Json changed = Json::array();
    for (const Node* node : state->changed) {
        Json& copy = changed.emplace_back(node->json);
        if (node->is_client) continue;
        Json& children = copy["children"] = Json::array();
        for (const Node* child : node->children) children.push_back(child->id);
    }
    return {{"changed", std::move(changed)}, {"removed", state->removed}};
}

Json ChannelTree::whole() const {
    // From the last channel to the first, so that every channel finds those below it complete.
    std::vector<Json> complete(state->order.size());
    auto with_children = [&](const Node& node) {
        Json json = node.json;
        Json& children = json["children"] = Json::array();
        for (const Node* child : node.children) {
            if (child->is_client)
                children.push_back(child->json);
            else
                children.push_back(std::move(complete[child->position]));
        }
        return json;
    };
    for (std::size_t i = complete.size(); i-- > 0;) complete[i] = with_children(state->order[i]->node);
    return Json::array({with_children(state->root)});
}

const Json* ChannelTree::client(std::int64_t clid) const {
    auto client = state->clients.find(clid);
    return client == state->clients.end() ? nullptr : &client->second.node.json;
}

}  // namespace kq
