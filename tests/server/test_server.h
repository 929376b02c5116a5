#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/state_by_type.h"
#include "protocol/wire_server.h"
#include "runtime/runtime.h"
#include "runtime/udp.h"
#include "server/files.h"
#include "server/records.h"
#include "server/world.h"

namespace kq {

// Why the server refuses a command, as the protocol's "error" line contains it. An id of 0 means that the
// command has succeeded.
struct Refusal {
    int id = 0;
    std::string text = "ok";
    std::string extra;
    std::uint64_t permission = 0;  // the id of the missing permission
};

// A small voice server, for tests and to try out the client. It uses the real protocol over UDP, or over
// simulated connections, which also work in simulated time. Runs on the runtime thread, and exists until the
// runtime ends.
class TestServer : public std::enable_shared_from_this<TestServer> {
  public:
    // Starts a server. `config` contains its name, channels, groups and more, see `World`.
    static std::shared_ptr<TestServer> start(Runtime& runtime, const Json& config = nullptr);

    // Listens on 127.0.0.1 for voice and file transfers. Returns the port for voice.
    Result<std::uint16_t> listen(std::uint16_t port = 0);

    // Connects a client without a socket. The client calls the returned `Sender` to send a datagram, and the
    // server calls `receiver`. The connection ends when the client destroys the `Sender`.
    using Receiver = std::function<void(std::string_view datagram)>;
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    Sender plug_in(Receiver receiver);

    Runtime& runtime;
    World world;
    Records records;
    FileStore files;

    // Returns the server's only object of this type, and creates it at the first call. Files that implement
    // commands store their data in such objects. For example, `of<Music>()` returns the data of the music
    // bots.
    template <class State>
    State& of() {
        return seats.of<State>();
    }

    // The server's private key, by which clients recognize the server. All servers in one program have the
    // same key. A test can set another key before `restart`, to simulate that another server has taken over
    // this address.
    PrivateKey lasting_key = common_key();

    // Bad network conditions, for tests.
    struct Weather {
        double loss = 0;  // the share of lost datagrams, in both directions
        milliseconds delay{0}, jitter{0};
    } weather;
    bool silent = false;                      // no network traffic, as if the network were switched off
    std::map<std::string, Refusal> refusals;  // the server always refuses these commands
    // Wrong answers, for tests: the name of a command, and the rows that the server sends as its answer. If
    // there are no rows, the server does not answer this command at all.
    std::map<std::string, std::vector<PropertyMap>, std::less<>> lies;
    void restart();    // disconnects clients without telling them
    void shut_down();  // logs all clients out

    // Called with every command that arrives, before the server runs it.
    std::function<void(ClientId, const std::string& text)> on_command = [](auto, auto&) {};

    // Adds a simulated client without a connection. Tests use `command` to make it act. If `channel` is 0,
    // other clients do not see it until it enters a channel.
    ClientId add_made_up_client(const std::string& nickname, ChannelId channel,
                                const std::string& unique_id = "");
    bool is_real(ClientId client) const { return speakers.contains(client); }
    // Runs a command as if the client had sent it.
    Refusal command(ClientId client, std::string_view text);
    // Sends a voice packet to all clients that may hear it.
    void speak(VoicePacket voice);

    // Moves clients and tells all others. `reason` is a number of the protocol: 0 the client moves itself, 1
    // somebody moves it, 3 its connection is lost, 4 kicked from the channel, 5 kicked from the server, 6
    // banned, 8 the client leaves, 11 the server ends.
    void enter(ClientId client, ChannelId channel);
    void move(ClientId client, ChannelId channel, int reason = 0, const std::string& message = "",
              ClientId invoker = 0);
    void leave(ClientId client, int reason, const std::string& message, ClientId invoker = 0,
               std::uint64_t ban_time = 0);
    void update(ClientId client, Parameters changes);
    void subscribe(ClientId client, ChannelId channel, bool wanted);

    void tell(ClientId client, std::string_view text);
    void tell_all(std::string_view text);
    // Sends the command `text` to the client `of`, and to all clients that see this client.
    void tell_viewers(ClientId of, std::string_view text);
    // Sends one command that contains all rows.
    void tell_rows(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows);
    // Sends the answer to the current command. Each row contains the command's return code.
    void answer(ClientId client, std::string_view name, std::vector<PropertyMap> rows);

    // Checks whether a client may enter the channel with this password.
    Refusal admit(ChannelId channel, const std::string& password) const;
    // Returns parameters for an event. They name the client that has caused the event: " invokerid=...
    // invokername=... invokeruid=...".
    std::string signature(ClientId invoker) const;
    PropertyMap author(ClientId client) const;  // returns the client's name and ids, and the current time
    PropertyMap server_row() const;             // the server's properties, also its number of clients
    WireStatistics statistics(ClientId client) const;
    milliseconds connected_time(ClientId client) const;
    seconds uptime() const;
    std::int64_t wall_time() const;  // seconds since 1970
    std::int64_t message_time();     // in milliseconds, unique for each message

  private:
    struct Peer {
        std::string address;
        Wire wire;
        Time since;
        ClientId client = 0;  // 0 = not logged in
        Time wake_at = Time::max();
        bool touched = false;  // whether `flush` has to send data of this connection
    };
    TestServer(Runtime& runtime, const Json& config);

    void carry(std::move_only_function<void()> deliver);
    void transmit(const std::string& address, std::string datagram);
    void receive(const std::string& address, std::string_view datagram);
    void touch(Peer& peer);
    void flush();
    Task<> keep_time();
    void read_command(Peer& peer, const std::string& text);
    void lost(ClientId client, const Error& reason);
    template <class Test>
    void show_people(ClientId client, Test test);

    static const PrivateKey& common_key();
    bool proves(const Peer& peer, const std::string& proof, const std::string& password_hash);
    Refusal log_in(Peer& peer, const PropertyMap& params);
    void drop_empty_channel(ChannelId channel);

    StateByType seats;
    std::string return_code;  // of the current command
    Time started;
    std::int64_t started_at;  // seconds since 1970
    std::int64_t last_message = 0;
    WireServer door{lasting_key};
    // Caches the keys that are derived from passwords, because deriving a key is slow. Each key is stored
    // under the hash of its password.
    std::map<std::string, std::string> password_keys;
    std::optional<UdpSocket> socket;
    // receivers of clients that are connected without a socket, by address
    std::unordered_map<std::string, std::weak_ptr<Receiver>> plugs;
    std::uint64_t last_plug = 0;
    std::unordered_map<std::string, Peer> peers;  // connections by address
    std::map<ClientId, Peer*> speakers;           // clients with a connection
    std::vector<std::string> touched;  // addresses of connections for which `flush` has to send data
    Signal alarm;
    Time alarm_at = Time::max();
    std::mt19937 random{1};
};

}  // namespace kq
