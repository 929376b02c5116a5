#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "protocol/identity.h"
#include "runtime/line_state.h"
#include "session/registry.h"

namespace kq {

namespace failure {
constexpr std::string_view nobody_there = "nobody-there";
}

// Who the user is on the maker's forum, signed by the forum. Empty = the user does not show it.
struct ForumIdentity {
    std::string data, proof;
};

// The server's new password, if the user has changed it since the tab was opened. Later logins need it.
struct NewServerPassword {
    std::optional<std::string> text;  // "" = the server has no password any more
};

// What it takes to reach a server and to log in there.
struct ConnectOptions {
    std::string address;  // as the user entered it
    std::string nickname;
    std::string server_password;
    std::string default_channel;
    std::string default_channel_password;
    std::string privilege_key;
    std::string identity_id;
    Identity identity;
    std::string hardware_id;
    std::string client_version;
    bool with_forum_identity = false;
    bool keeps_trying = false;  // also when the first attempt fails
};

// Sends datagrams to one server. Its socket is closed when it is destroyed.
using DatagramSender = std::move_only_function<void(std::string_view datagram)>;
using DatagramReceiver = std::function<void(std::string_view datagram)>;
using NobodyThere = std::function<void()>;  // the machine at the address says that no server runs there

// All connections under way, and what they need of the rest of the program. Runtime thread only.
struct Connections {
    explicit Connections(TabRegistry& tabs);  // over UDP

    TabRegistry& registry;

    // Finds the IP address and port, "192.0.2.1:9987", for the address that the user has entered.
    std::function<Task<std::string>(std::string address)> resolve;
    std::function<Result<DatagramSender>(const std::string& address, DatagramReceiver, NobodyThere)>
        open_socket;

    // Called before each login that shows the forum identity, because an old one is no longer valid.
    std::function<boost::asio::awaitable<ForumIdentity>()> forum_identity =
        []() -> boost::asio::awaitable<ForumIdentity> { co_return ForumIdentity(); };

    // Stores an identity whose key offset has become better (a higher security level). Called on the pool.
    std::function<Result<>(const std::string& identity_id, const Identity&)> store_identity;
    std::function<std::string(Tab&, std::int64_t permission_id)> permission_name;  // "" = unknown
    // Features add what they do after each login, also after a reconnect.
    std::vector<std::function<void(std::shared_ptr<Tab>)>> login_hooks;

    std::function<std::string()> line = line_state;  // called every second; changes with the network

    // Whether the pages still have much to do. Until they are done, the commands of servers wait.
    std::function<bool()> pages_are_behind = [] { return false; };

    int open_wires = 0;
    Signal wire_ended;
};

// Connects the tab and keeps it connected until it is closed, the server turns the user away, or the first
// attempt fails. The tab's state shows how it goes.
void start_connection(Connections& connections, std::shared_ptr<Tab> tab, ConnectOptions options);

// Closes every tab and gives the good-byes a moment to arrive: for the end of the program.
Task<> leave_all_servers(Connections& connections);

}  // namespace kq
