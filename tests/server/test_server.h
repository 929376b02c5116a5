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

// Why the server does not do what it was asked: the "error" line of the protocol. id 0 = it does.
struct Refusal {
    int id = 0;
    std::string text = "ok";
    std::string extra;
    std::uint64_t permission = 0;  // the one that is missing
};

// A small voice server for tests and for trying the client. It speaks the real protocol, over UDP or over
// wires without sockets, which also work in simulated time. Runtime thread only; lives until the runtime
// ends.
class TestServer : public std::enable_shared_from_this<TestServer> {
  public:
    static std::shared_ptr<TestServer> start(Runtime& runtime, const Json& config = nullptr);  // see World

    Result<std::uint16_t> listen(std::uint16_t port = 0);  // on 127.0.0.1; the port it got. Files too

    // A cable to the server: what is given to the result goes to the server, its answers go to the receiver
    // until the result is destroyed.
    using Receiver = std::function<void(std::string_view datagram)>;
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    Sender plug_in(Receiver receiver);

    Runtime& runtime;
    World world;
    Records records;
    FileStore files;

    // What a family of commands keeps, in a type of its own: made at the first use.
    template <class State>
    State& of() {
        return seats.of<State>();
    }

    // By it clients know the server again. The servers of one program share theirs, unless it is changed
    // before a restart: so one can stand in for another in tests.
    PrivateKey lasting_key = common_key();

    // On demand
    struct Weather {
        double loss = 0;  // share of the datagrams, in both directions
        milliseconds delay{0}, jitter{0};
    } weather;
    bool silent = false;                      // hears nothing, says nothing
    std::map<std::string, Refusal> refusals;  // commands that are refused whatever they ask
    // Those that are answered with these rows; without any they get no answer at all.
    std::map<std::string, std::vector<PropertyMap>, std::less<>> lies;
    void restart();    // forgets everybody without a word
    void shut_down();  // says good-bye to everybody

    // Sees every command that arrives, before it is carried out.
    std::function<void(ClientId, const std::string& text)> on_command = [](auto, auto&) {};

    // Somebody who exists only here. He acts through command(). Without a channel he is not seen yet.
    ClientId add_made_up_client(const std::string& nickname, ChannelId channel,
                                const std::string& unique_id = "");
    bool is_real(ClientId client) const { return speakers.contains(client); }
    // Does what the command text asks, as if the client had sent it.
    Refusal command(ClientId client, std::string_view text);
    // Passes voice on to those who may hear it.
    void speak(VoicePacket voice);

    // What happens to clients, with everybody told. Reasons are those of the protocol: 0 by himself, 1 moved,
    // 4 kicked from the channel; 3 timed out, 5 kicked, 6 banned, 8 left, 11 the server ends.
    void enter(ClientId client, ChannelId channel);
    void move(ClientId client, ChannelId channel, int reason = 0, const std::string& message = "",
              ClientId invoker = 0);
    void leave(ClientId client, int reason, const std::string& message, ClientId invoker = 0,
               std::uint64_t ban_time = 0);
    void update(ClientId client, Parameters changes);
    void subscribe(ClientId client, ChannelId channel, bool wanted);

    void tell(ClientId client, std::string_view text);
    void tell_all(std::string_view text);
    void tell_viewers(ClientId of, std::string_view text);  // who see him, and himself
    // News about several things. The first entry of each text names the command.
    void tell_rows(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows);
    // The answer to the command that is being carried out: each row carries its return code.
    void answer(ClientId client, std::string_view name, std::vector<PropertyMap> rows);

    Refusal admit(ChannelId channel, const std::string& password) const;  // may somebody enter?
    std::string signature(ClientId invoker) const;  // " invokerid=... invokername=... invokeruid=..."
    PropertyMap author(ClientId client) const;      // "name", "uid", "cldbid", "time" (of the wall clock)
    PropertyMap server_row() const;                 // with the numbers of the moment
    WireStatistics statistics(ClientId client) const;
    milliseconds connected_time(ClientId client) const;
    seconds uptime() const;
    std::int64_t wall_time() const;  // seconds since 1970
    std::int64_t message_time();     // milliseconds since 1970; no two messages have the same

  private:
    struct Peer {
        std::string address;
        Wire wire;
        Time since;
        ClientId client = 0;  // 0 before the login and after the good-bye
        Time wake_at = Time::max();
        bool touched = false;  // has something to send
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
    std::string return_code;  // of the command that is being carried out
    Time started;
    std::int64_t started_at;  // on the wall clock
    std::int64_t last_message = 0;
    WireServer door{lasting_key};
    std::map<std::string, std::string> password_keys;  // by hash; they take time
    std::optional<UdpSocket> socket;
    std::unordered_map<std::string, std::weak_ptr<Receiver>> plugs;  // by address
    std::uint64_t last_plug = 0;
    std::unordered_map<std::string, Peer> peers;  // by address
    std::map<ClientId, Peer*> speakers;           // the clients who are real
    std::vector<std::string> touched;             // addresses
    Signal alarm;
    Time alarm_at = Time::max();
    std::mt19937 random{1};
};

}  // namespace kq
