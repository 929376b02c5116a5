#pragma once

#include <deque>
#include <memory>
#include <optional>

#include "connection/connections.h"
#include "connection/open_requests.h"
#include "protocol/wire.h"

namespace kq {

namespace failure {
constexpr std::string_view flood = "flood";  // the server has left the pages no time for the user
}

// The connection of a tab to its server. Datagrams, requests and voice frames are handled at once, in the
// order in which they come, so that none gets lost while some task waits. Only the commands of the server
// wait in a queue: they change the session, and a long list of them must not hold up the voice.
class LiveWire {
  public:
    static Result<std::shared_ptr<LiveWire>> open(Connections& connections, std::shared_ptr<Tab> tab,
                                                  const std::string& address, const Identity& identity,
                                                  std::string known_server);

    void send(Request request, OpenRequests::Answered answered = [](bool) {});
    void send(VoicePacket packet);  // gives the packet its number
    ReplyReceiver<CommandReply> begin_request(std::string command, Parameters params = {},
                                              std::vector<std::string> switches = {});

    void doubt(bool way_has_changed);  // see Wire::doubt

    // Ends the connection: nothing more is sent or received. A good-bye with this message follows everything
    // that was sent before.
    void leave(const std::optional<std::string>& message = {});

    // Waits until the keys are agreed, or the wire has ended, or the time is up. One task at a time.
    boost::asio::awaitable<void> wait_for_news(Time until = Time::max());
    bool is_open() const { return opened; }
    const std::optional<Error>& end() const { return ended; }  // why it has ended; none while it lasts
    const std::string& server_key() const { return wire.peer_key(); }
    const std::string& transcript() const { return wire.transcript(); }
    Time last_piece() const { return wire.statistics().last_piece; }  // when part of a command last came

    std::string forum_proof;  // sent if the server asks for a proof of the user's forum identity

  private:
    LiveWire(Connections& connections, std::shared_ptr<Tab> tab, Wire wire);
    void exchange();
    void end_with(Error reason);
    Task<> serve();
    void route_commands();
    bool is_flooded();
    void route(const Command& command);
    void log_refusal(const Command& error);
    std::optional<Words> missing_right(const Error& refused) const;
    Error judge(const PropertyMap& line) const;
    void finish(Error reason);

    Connections& connections;
    Runtime& runtime;
    std::shared_ptr<Tab> tab;
    Wire wire;
    DatagramSender send_datagram;
    OpenRequests requests;
    std::deque<std::string> texts;  // commands of the server that are not parsed yet, in order
    std::deque<Command> commands;   // parsed commands that still wait
    std::size_t waiting_bytes = 0;  // in `texts`
    // Since when commands have been waiting for the pages without a break, and how many bytes of commands
    // were parsed since then.
    std::optional<Time> busy_since;
    std::size_t busy_bytes = 0;
    std::optional<Error> closed;  // why the server has ended the connection; earlier commands may still wait
    std::optional<Error> ended;
    bool opened = false;
    std::uint16_t voice_sequence = 0;
    int frames_in_spurt = 0;
    Time wake_at = Time::max();
    Signal work;
    Signal news;
};

}  // namespace kq
