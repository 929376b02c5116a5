#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/json.h"
#include "session/session.h"

namespace kq {

// Creates the nodes for servers, channels and clients in the channel tree, without their "children".

// The properties of a server group or channel group that affect how its clients are shown in the channel
// tree.
struct GroupLook {
    std::string name;
    std::uint32_t icon_id = 0;
    std::int64_t sort_id = 0;
    std::int64_t name_mode = 0;  // 1 = the group's name is shown before the nickname, 2 = after it
    bool operator==(const GroupLook&) const = default;
};
using GroupLooks = std::map<std::int64_t, GroupLook>;
GroupLooks read_groups(const RecordList& groups);

// Data that all nodes of a tree use.
struct TreeContext {
    std::string server_uid;
    GroupLooks server_groups, channel_groups;
};

// The possible words in a node's "flags". Each word has one bit. They are listed in this order.
namespace channel_flag {
enum : unsigned { own_channel = 1, password = 2, moderated = 4, full = 8, unseen = 16, standard = 32 };
}
namespace client_flag {
enum : unsigned {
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
    chose_channel = 1 << 13,
    // another client's name looks the same; shown by a mark in the name and not in "flags"
    looks_like_another = 1 << 14,
};
}  // namespace client_flag

Json server_node(const TreeContext& context, const Session& session);
Json channel_node(const TreeContext& context, const PropertyMap& channel, const std::string& parent_node,
                  unsigned words);
Json client_node(const TreeContext& context, const PropertyMap& client, std::int64_t cid,
                 std::int64_t needed_talk_power, unsigned words);

}  // namespace kq
