#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/seats.h"
#include "protocol/wire_server.h"
#include "runtime/runtime.h"
#include "runtime/udp.h"
#include "server/files.h"
#include "server/records.h"
#include "server/world.h"

namespace kq {

// Why the server refuses a command: the "error" line of the protocol. id 0 = it does not refuse.
struct Refusal {
    int id = 0;
    std::string text = "ok";
    std::string extra;
    std::uint64_t permission = 0;  // the id of the missing permission
};

// A small voice server for tests and for trying out the client. It speaks the real protocol, over UDP or over
// connections without sockets, which also work in simulated time. Runtime thread only; lives until the
// runtime ends.
class TestServer : public std::enable_shared_from_this<TestServer> {
  public:
    // `World` describes the config
    static std::shared_ptr<TestServer> start(Runtime& runtime, const Json& config = nullptr);

    // Listens on 127.0.0.1, for voice and for files. Returns the port that it got.
    Result<std::uint16_t> listen(std::uint16_t port = 0);

    // Connects a client without a socket. The client calls the returned `Sender` for each datagram to the
    // server; datagrams from the server go to `receiver`, until the `Sender` is destroyed.
    using Receiver = std::function<void(std::string_view datagram)>;
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    Sender plug_in(Receiver receiver);

    Runtime& runtime;
    World world;
    Records records;
    FileStore files;

    // The state of a group of commands, in a type of its own. It is created at the first use.
    template <class State>
    State& of() {
        return seats.of<State>();
    }

    // The server's private key, by which clients recognize the server. All servers of a program share one
    // key. A test can set another one before `restart`, so that another server seems to have taken this one's
    // place.
    PrivateKey lasting_key = common_key();

    // Bad network conditions, for tests.
    struct Weather {
        double loss = 0;  // the share of datagrams that are lost, in both directions
        milliseconds delay{0}, jitter{0};
    } weather;
    bool silent = false;                      // neither receives nor sends, as if the computer were off
    std::map<std::string, Refusal> refusals;  // these commands are always refused
    // Made-up answers to these commands. A command with no rows gets no answer at all.
    std::map<std::string, std::vector<PropertyMap>, std::less<>> lies;
    void restart();    // drops all connections without a good-bye
    void shut_down();  // says good-bye to all clients

    // Called with every command that arrives, before the server runs it.
    std::function<void(ClientId, const std::string& text)> on_command = [](auto, auto&) {};

    // Adds a made-up client without a connection. Tests let it act through `command`. With channel 0 nobody
    // sees it yet.
    ClientId add_made_up_client(const std::string& nickname, ChannelId channel,
                                const std::string& unique_id = "");
    bool is_real(ClientId client) const { return speakers.contains(client); }
    // Runs a command as if the client had sent it.
    Refusal command(ClientId client, std::string_view text);
    // Passes a voice packet on to the clients that may hear it.
    void speak(VoicePacket voice);

    // Moves clients and tells everybody. The reasons are those of the protocol: 0 moved by themselves, 1
    // moved by others, 4 kicked from the channel; 3 timed out, 5 kicked, 6 banned, 8 left, 11 the server
    // ends.
    void enter(ClientId client, ChannelId channel);
    void move(ClientId client, ChannelId channel, int reason = 0, const std::string& message = "",
              ClientId invoker = 0);
    void leave(ClientId client, int reason, const std::string& message, ClientId invoker = 0,
               std::uint64_t ban_time = 0);
    void update(ClientId client, Parameters changes);
    void subscribe(ClientId client, ChannelId channel, bool wanted);

    void tell(ClientId client, std::string_view text);
    void tell_all(std::string_view text);
    void tell_viewers(ClientId of, std::string_view text);  // sends to the client `of` and to all who see it
    // Sends one command with several entries, one for each row.
    void tell_rows(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows);
    // Sends the answer to the command that is being run: each row carries its return code.
    void answer(ClientId client, std::string_view name, std::vector<PropertyMap> rows);

    // Whether a client with this password may enter the channel.
    Refusal admit(ChannelId channel, const std::string& password) const;
    std::string signature(ClientId invoker) const;  // " invokerid=... invokername=... invokeruid=..."
    PropertyMap author(ClientId client) const;      // "name", "uid", "cldbid", "time" (of the wall clock)
    PropertyMap server_row() const;                 // with the current numbers of clients and channels
    WireStatistics statistics(ClientId client) const;
    milliseconds connected_time(ClientId client) const;
    seconds uptime() const;
    std::int64_t wall_time() const;  // seconds since 1970
    std::int64_t message_time();     // milliseconds since 1970, different for each message

  private:
    struct Peer {
        std::string address;
        Wire wire;
        Time since;
        ClientId client = 0;  // 0 before the login and after the good-bye
        Time wake_at = Time::max();
        bool touched = false;  // waits for the next flush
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

    Seats seats;
    std::string return_code;  // of the command that is being run
    Time started;
    std::int64_t started_at;  // seconds since 1970
    std::int64_t last_message = 0;
    WireServer door{lasting_key};
    // The keys that are made from passwords, by the password's hash. They are kept because computing a key is
    // slow.
    std::map<std::string, std::string> password_keys;
    std::optional<UdpSocket> socket;
    std::unordered_map<std::string, std::weak_ptr<Receiver>> plugs;  // clients without a socket, by address
    std::uint64_t last_plug = 0;
    std::unordered_map<std::string, Peer> peers;  // by address
    std::map<ClientId, Peer*> speakers;           // the clients that have a connection
    std::vector<std::string> touched;             // addresses of the peers that wait for the flush
    Signal alarm;
    Time alarm_at = Time::max();
    std::mt19937 random{1};
};

}  // namespace kq
