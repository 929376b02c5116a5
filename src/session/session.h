#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/json.h"
#include "protocol/command.h"
#include "runtime/queue.h"
#include "runtime/reply.h"
#include "voice/voice_types.h"

namespace kq {

struct TabRegistry;

// The answer of the server to one request: its rows, or its error text.
using CommandReply = Result<std::vector<PropertyMap>>;

// A command for the server.
struct Request {
    std::string command;
    Parameters params;
    std::vector<std::string> switches;
    ReplySender<CommandReply> reply;  // empty when nobody waits for the answer
};

// What a tab hands to its connection task, in order.
struct Disconnect {};
using Outgoing = std::variant<Request, UplinkFrame, Disconnect>;

// The state of one connection, as the server and the user have left it.
struct Session {
    std::string id;  // connection id of the tab; never changes
    std::string address;
    std::string label;
    std::string nickname;
    std::string state = "connecting";  // "connecting", "connected", "reconnecting", "disconnected", "error"
    std::string error;
    std::string away_message;
    std::string server_name;
    std::string server_uid;
    std::string server_version;
    std::string server_platform;
    std::string license = "none";
    std::string hostbanner_gfx_url;
    std::string hostbanner_url;
    std::string hostbutton_url;
    std::string hostbutton_gfx_url;
    std::string hostbutton_tooltip;
    std::vector<PropertyMap> channels;
    std::vector<PropertyMap> clients;
    std::vector<PropertyMap> staged_channels;  // received before the connection was complete
    std::vector<Json> chat_history;
    std::vector<PropertyMap> server_groups;
    std::vector<PropertyMap> channel_groups;
    std::string privilege_key;
    std::vector<std::pair<std::string, std::string>> host_messages;  // (text, level), logged once connected

    struct LeaveReason {
        std::string reason_msg;
        std::string invoker_name;
        std::int64_t reason_id = 0;
        std::int64_t ban_time = 0;
    };
    std::optional<LeaveReason> leave_reason;  // the own kick or ban

    struct Uptime {
        std::uint64_t seconds = 0;
        Time received;
    };
    std::optional<Uptime> uptime;

    Json last_tree = Json::array();  // as last sent to the pages
    Json last_server_info;
    Json last_state;
    std::set<std::int64_t> talking;
    std::set<std::int64_t> whispering;
    std::set<std::int64_t> camera_live;
    std::set<std::int64_t> screen_live;
    std::int64_t own_clid = 0;  // 0 = unknown
    std::int64_t own_cid = 0;
    std::int64_t license_class = 0;
    std::int64_t max_clients = 0;
    std::int64_t clients_online = 0;
    std::int64_t channels_online = 0;
    std::int64_t hostbanner_mode = 2;
    std::int64_t hostbanner_gfx_interval = 0;
    std::int64_t icon_id = 0;
    std::uint64_t connect_count = 0;
    std::int64_t sounds_from_ms = 0;         // no event sound before this wall-clock time
    std::int64_t sounds_muted_until_ms = 0;  // nor until this one, after the own client was moved

    struct MuteFlags {
        bool input = false;
        bool output = false;
    };
    std::optional<MuteFlags> mute_before_away;
    bool away = false;
    bool connected_once = false;
    bool input_muted = false;
    bool output_muted = false;
    bool mic_muted_before_deafen = false;
};

// One server connection. Held by the registry, its connection task and running requests.
struct Tab {
    Tab(TabRegistry& tabs, std::string id);

    Session session;
    TabRegistry& registry;
    Queue<Outgoing> outgoing;
    bool closed = false;  // closed or replaced: silent from now on, whatever still arrives
};

// Sends an event about the tab to the pages, with the connection id in the payload. A closed tab is silent.
void emit_tab_event(Tab& tab, const std::string& event, Json payload);

// Sends a command and waits up to 15 seconds for the answer. Errors: "Nicht verbunden", "Verbindung
// geschlossen", "Command timeout: <command>", or the server's own text.
Task<std::vector<PropertyMap>> send_request(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                                            std::vector<std::string> switches = {});
// The same without waiting: the caller waits on the receiver, or drops it.
Result<ReplyReceiver<CommandReply>> begin_request(Tab& tab, std::string command, Parameters params = {});

// Property readers: 0 or false when the key is missing or the text is no such value.
std::int64_t prop_i64(const PropertyMap& map, const std::string& key);  // blanks make it invalid
std::int64_t prop_int(const PropertyMap& map, const std::string& key);  // blanks around it are fine
std::int32_t prop_signed(const PropertyMap& map, const std::string& key);
bool prop_flag(const PropertyMap& map, const std::string& key);

}  // namespace kq
