#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/json.h"
#include "base/seats.h"
#include "runtime/scope.h"
#include "session/channel_tree.h"
#include "session/records.h"
#include "session/requests.h"

namespace kq {

struct TabRegistry;

// Of a tab and its way to the server.
enum class TabState { connecting, connected, reconnecting, disconnected, error };
std::string state_text(TabState state);  // as the pages know it: "connecting"

constexpr std::size_t most_channels = 10'000;  // each change goes through all of them

// The state of one connection, as the server and the user have left it. Whoever changes it calls
// publish_session_state (session/publication.h) afterwards.
struct Session {
    std::string id;  // connection id of the tab; never changes
    std::string address;
    std::string found_at;  // the same in numbers, "192.0.2.1:9987"
    std::string label;
    std::string nickname;  // that he has chosen here
    TabState state = TabState::connecting;
    Error error;  // why the state is that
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
    RecordList channels{"cid", most_channels};
    RecordList clients{"clid"};
    RecordList staged_channels{"cid", most_channels};  // received before the connection was complete
    RecordList server_groups{"sgid"};
    RecordList channel_groups{"cgid"};
    std::vector<std::pair<std::string, std::string>> host_messages;  // (text, level), logged once connected

    struct LeaveReason {
        std::string reason_msg;
        std::string invoker_name;
        std::int64_t reason_id = 0;
        std::int64_t ban_time = 0;  // seconds
    };
    std::optional<LeaveReason> leave_reason;  // why the server has removed us

    struct Uptime {
        std::int64_t seconds = 0;
        Time received;
    };
    std::optional<Uptime> uptime;

    std::set<std::int64_t> talking;  // client ids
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
    Time sounds_from;         // no event sound before: set to 5 seconds after each completed connect
    Time sounds_muted_until;  // few event sounds before: the own client has just been moved

    struct MuteFlags {
        bool input = false;
        bool output = false;
        auto operator<=>(const MuteFlags&) const = default;
    };
    std::optional<MuteFlags> mute_before_away;
    bool away = false;
    bool connected_once = false;
    bool was_there_before = false;  // by an earlier login in this tab: pages still have what was written
    bool opened_with_key = false;   // a privilege key came with the wish to connect
    bool input_muted = false;
    bool output_muted = false;
    bool mic_muted_before_deafen = false;
    // The tab whose opening has closed this microphone: when it goes, the microphone opens again.
    std::string microphone_taken_by;

    bool is_connected() const { return state == TabState::connected; }
    // Or about to be.
    bool is_live() const { return state != TabState::disconnected && state != TabState::error; }
    const std::string& shown_name() const { return server_name.empty() ? address : server_name; }
};

// One server connection. Held by the registry, its connection task and running requests.
struct Tab : std::enable_shared_from_this<Tab> {
    Tab(TabRegistry& tabs, std::string id);

    Session session;
    TabRegistry& registry;
    Queue<Outgoing> outgoing;  // read by the connection task alone

    // Ends when the tab is closed or replaced: it is silent from then on, whatever still arrives.
    Scope scope;
    // Ends when the next one begins, or with the tab; not when the line is lost.
    Scope login;
    bool is_closed() const { return scope.has_ended(); }
    void begin_login();

    // What a feature keeps for this tab, in a type of its own: made at the first use, gone with the tab.
    template <class State>
    State& of() {
        return seats.of<State>();
    }
    // The same for one login: as new once the next one has begun.
    template <class State>
    State& of_login() {
        struct Kept {
            State state;
            bool used = false;
        };
        auto& kept = seats.of<Kept>();
        if (!std::exchange(kept.used, true)) used_by_login.push_back([&kept] { kept = {}; });
        return kept.state;
    }

    // What the pages know, kept by publish_session_state.
    ChannelTree tree;
    Json last_state;
    Json last_server_info;
    bool publication_due = false;

  private:
    Seats seats;
    std::vector<std::function<void()>> used_by_login;  // makes its state new
};

// Sends an event about the tab to the pages; "connectionId" is added to the payload. A closed tab is silent.
void emit_tab_event(Tab& tab, const std::string& event, Json payload);

}  // namespace kq
