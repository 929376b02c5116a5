#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "protocol/identity.h"
#include "runtime/network_state.h"
#include "session/registry.h"

namespace kq {

namespace failure {
constexpr std::string_view nobody_there = "nobody-there";
}

// The user's identity on the maker's forum, signed by the forum. Empty = the user does not want to show it.
struct ForumIdentity {
    std::string data, proof;
};

// The server's new password, if the user has changed it since the tab was opened. Later logins need it.
struct NewServerPassword {
    std::optional<std::string> text;  // the new password; "" = the server has none any more
};

// Everything that is needed to find a server and to log in.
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
    bool keeps_trying = false;  // also reconnect if the first attempt fails
};

// Sends datagrams to one server. The destructor closes its socket.
using DatagramSender = std::move_only_function<void(std::string_view datagram)>;
using DatagramReceiver = std::function<void(std::string_view datagram)>;
// called if the computer at the address reports that no server runs there
using NobodyThere = std::function<void()>;

// All connections, and the functions that they need from the rest of the program. Runtime thread only.
struct Connections {
    explicit Connections(TabRegistry& tabs);  // connects to servers over UDP

    TabRegistry& registry;

    // Finds the server's IP address and port, like "192.0.2.1:9987", for the address that the user has
    // entered.
    std::function<Task<std::string>(std::string address)> resolve;
    std::function<Result<DatagramSender>(const std::string& address, DatagramReceiver, NobodyThere)>
        open_socket;

    // Gets the user's forum identity. Called before each login that shows it, because the identity from the
    // last login is no longer valid.
    std::function<boost::asio::awaitable<ForumIdentity>()> forum_identity =
        []() -> boost::asio::awaitable<ForumIdentity> { co_return ForumIdentity(); };

    // Stores an identity after its security level was raised by a new key offset. Called on the thread pool.
    std::function<Result<>(const std::string& identity_id, const Identity&)> store_identity;
    std::function<std::string(Tab&, std::int64_t permission_id)> permission_name;  // "" = unknown
    // Functions of features that run after each login, also after a reconnect.
    std::vector<std::function<void(std::shared_ptr<Tab>)>> login_hooks;

    // Returns a text that identifies the computer's network, so it changes when the computer uses another
    // network. Called every second.
    std::function<std::string()> network = network_state;

    // Whether the pages have fallen behind, because they still have to process many events. Meanwhile,
    // commands from the server have to wait.
    std::function<bool()> pages_are_behind = [] { return false; };

    int open_wires = 0;
    Signal wire_ended;
};

// Connects the tab, and reconnects it if the connection is lost. That ends when the user closes the tab, the
// server removes the user, or the first attempt fails. The tab's state shows the progress.
void start_connection(Connections& connections, std::shared_ptr<Tab> tab, ConnectOptions options);

// Closes all tabs, and waits a moment so that the servers are told. Call this when the program ends.
Task<> leave_all_servers(Connections& connections);

}  // namespace kq
