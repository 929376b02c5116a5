#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "protocol/link_server.h"
#include "runtime/runtime.h"
#include "runtime/udp.h"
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

    Result<std::uint16_t> listen(std::uint16_t port = 0);  // on 127.0.0.1; the port it got

    // A wire to the server: what is given to the result goes to the server, its answers go to the receiver
    // until the result is destroyed.
    using Receiver = std::function<void(std::string_view datagram)>;
    using Sender = std::move_only_function<void(std::string_view datagram)>;
    Sender plug_in(Receiver receiver);

    World world;

    // On demand
    struct Weather {
        double loss = 0;  // share of the datagrams, in both directions
        milliseconds delay{0}, jitter{0};
    } weather;
    bool silent = false;                      // hears nothing, says nothing
    std::map<std::string, Refusal> refusals;  // commands that are refused whatever they ask
    void restart();                           // forgets everybody without a word
    void shut_down();                         // says good-bye to everybody

    // Sees every command that arrives, before it is carried out.
    std::function<void(ClientId, const std::string& text)> on_command = [](auto, auto&) {};

    // Somebody who exists only here. He acts through command().
    ClientId add_made_up_client(const std::string& nickname, ChannelId channel);
    // Does what the command text asks, as if the client had sent it.
    Refusal command(ClientId client, std::string_view text);
    // Passes voice on to those who may hear it.
    void speak(VoicePacket voice);

    void tell(ClientId client, std::string_view text);
    void tell_all(std::string_view text);

  private:
    struct Peer {
        std::string address;
        Link link;
        ClientId client = 0;  // 0 before the login and after the good-bye
        Time wake_at = Time::max();
        bool touched = false;  // has something to send
    };
    struct Ban {
        std::string unique_id, nickname, reason;
        Time until;
    };
    using Entries = std::vector<Command>;
    using Action = Refusal (TestServer::*)(ClientId, const Entries&);
    static const std::unordered_map<std::string_view, Action> actions;

    TestServer(Runtime& runtime, const Json& config);

    void carry(std::move_only_function<void()> deliver);
    void transmit(const std::string& address, std::string datagram);
    void receive(const std::string& address, std::string_view datagram);
    void touch(Peer& peer);
    void flush();
    Task<> keep_time();
    void read_command(Peer& peer, const std::string& text);
    void lost(ClientId client, const std::string& reason);

    Refusal log_in(Peer& peer, const PropertyMap& params);
    void answer(ClientId client, std::string_view name, const std::vector<PropertyMap>& rows);
    void enter(ClientId client, ChannelId channel);
    void leave(ClientId client, int reason, const std::string& message, ClientId invoker,
               std::uint64_t ban_time = 0);
    void move(ClientId client, ChannelId channel, int reason, const std::string& message, ClientId invoker);
    void update(ClientId client, Parameters changes);
    void add_ban(const PropertyMap& params, const std::string& unique_id, const std::string& nickname);
    void drop_empty_channel(ChannelId channel);
    std::string name_invoker(ClientId invoker) const;
    Refusal admit(ChannelId channel, const std::string& password) const;
    ServerClient* find(const PropertyMap& params, const char* key = "clid");

    Refusal ban_client(ClientId, const Entries&);
    Refusal channel_create(ClientId, const Entries&);
    Refusal channel_delete(ClientId, const Entries&);
    Refusal channel_edit(ClientId, const Entries&);
    Refusal channel_group_list(ClientId, const Entries&);
    Refusal channel_list(ClientId, const Entries&);
    Refusal channel_move(ClientId, const Entries&);
    Refusal client_disconnect(ClientId, const Entries&);
    Refusal client_kick(ClientId, const Entries&);
    Refusal client_list(ClientId, const Entries&);
    Refusal client_move(ClientId, const Entries&);
    Refusal client_poke(ClientId, const Entries&);
    Refusal client_update(ClientId, const Entries&);
    Refusal nothing(ClientId, const Entries&);
    Refusal send_text_message(ClientId, const Entries&);
    Refusal server_edit(ClientId, const Entries&);
    Refusal server_get_variables(ClientId, const Entries&);
    Refusal server_group_add_client(ClientId, const Entries&);
    Refusal server_group_delete_client(ClientId, const Entries&);
    Refusal server_group_list(ClientId, const Entries&);
    Refusal set_client_channel_group(ClientId, const Entries&);

    Runtime& runtime;
    Time started;
    LinkServer door;
    std::optional<UdpSocket> socket;
    std::unordered_map<std::string, std::weak_ptr<Receiver>> plugs;  // by address
    std::uint64_t last_plug = 0;
    std::unordered_map<std::string, Peer> peers;  // by address
    std::map<ClientId, Peer*> speakers;           // the clients who are real
    std::vector<std::string> touched;             // addresses
    std::vector<Ban> bans;
    Signal alarm;
    Time alarm_at = Time::max();
    std::mt19937 random{1};
};

}  // namespace kq
