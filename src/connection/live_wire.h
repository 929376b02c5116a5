#pragma once

#include <deque>
#include <memory>
#include <optional>

#include "connection/connections.h"
#include "connection/open_requests.h"
#include "protocol/wire.h"

namespace kq {

namespace failure {
constexpr std::string_view flood = "flood";  // the server has left the user no time for anything else
}

// A tab's wire to its server, driven from the outside by plain calls: a datagram, a request and a voice frame
// are each dealt with in the turn in which they come, and nobody's wait can lose them. Only the commands of
// the server queue up: they change the session, and a long list of them must not hold up the voice.
class LiveWire {
  public:
    static Result<std::shared_ptr<LiveWire>> open(Connections& connections, std::shared_ptr<Tab> tab,
                                                  const std::string& address, const Identity& identity,
                                                  std::string known_server);

    void send(Request request, OpenRequests::Answered answered = [](bool) {});
    void send(VoicePacket packet);  // numbers it
    ReplyReceiver<CommandReply> begin_request(std::string command, Parameters params = {},
                                              std::vector<std::string> switches = {});

    void doubt(bool way_has_changed);  // see Wire::doubt

    // Nothing more is sent or taken in. The good-bye with its message leaves behind everything sent so far.
    void leave(const std::optional<std::string>& message = {});

    // Waits until the keys are agreed, or the wire has ended, or the time is up. One task at a time.
    boost::asio::awaitable<void> wait_for_news(Time until = Time::max());
    bool is_open() const { return opened; }
    const std::optional<Error>& end() const { return ended; }  // why the wire has ended; none while it lives
    const std::string& server_key() const { return wire.peer_key(); }
    const std::string& transcript() const { return wire.transcript(); }
    Time last_piece() const { return wire.statistics().last_piece; }  // of a command, on its way to us

    std::string forum_proof;  // the answer when the server doubts the user's forum identity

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
    std::deque<std::string> texts;  // commands of the server, in order
    std::deque<Command> commands;   // the entries of the text that is being worked on
    std::size_t waiting_bytes = 0;  // in `texts`
    // Since when there have always been some that wait for the pages, and how much of them has come since.
    std::optional<Time> busy_since;
    std::size_t busy_bytes = 0;
    std::optional<Error> closed;  // by the other side, behind the commands that still wait
    std::optional<Error> ended;
    bool opened = false;
    std::uint16_t voice_sequence = 0;
    int frames_in_spurt = 0;
    Time wake_at = Time::max();
    Signal work;
    Signal news;
};

}  // namespace kq
