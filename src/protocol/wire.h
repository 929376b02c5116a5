#pragma once

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "protocol/identity.h"
#include "protocol/voice_packet.h"

namespace kq {

using WireTime = std::chrono::steady_clock::time_point;

namespace failure {
constexpr std::string_view silence = "silence";        // the other side does not answer
constexpr std::string_view server_key = "server-key";  // the server is not the one that we know
}  // namespace failure

// What a wire wants from the one who drives it. The rule: after every call on a wire, take its output, send
// the datagrams, look at what arrived, and call tick() again no later than `wake_at`.
struct WireOutput {
    struct Opened {  // keys are agreed; commands may be sent
        bool operator==(const Opened&) const = default;
    };
    struct Closed {
        Error reason;  // "Getrennt" after our own close()
        bool operator==(const Closed&) const = default;
    };
    using Arrival = std::variant<Opened, std::string /* one command text */, VoicePacket, Closed>;

    std::vector<std::string> datagrams;
    std::vector<Arrival> arrivals;
    WireTime wake_at = WireTime::max();
};

struct WireStatistics {
    std::chrono::microseconds ping{0};
    std::chrono::microseconds ping_deviation{0};
    std::uint64_t packets_sent = 0, packets_received = 0, bytes_sent = 0, bytes_received = 0;
    double loss = 0;      // share of the other side's packets that did not arrive lately, 0 to 1
    WireTime last_piece;  // when something new of a command arrived
};

class Conversation;

// One end of a connection. It does no input or output, has no thread and no clock: datagrams and the time
// go in, datagrams and messages come out. Commands arrive once and in order, or the wire closes with a
// reason; voice arrives as it comes.
class Wire {
  public:
    // The client's end. Fails when the identity's key cannot be read. To a server with another lasting key
    // than `known_server` (empty = any will do) the wire closes before he learns anything about the user. The
    // server's end comes from a WireServer.
    static Result<Wire> connect(const Identity& identity, WireTime now, std::string known_server = {});

    Wire(Wire&&) noexcept;
    Wire& operator=(Wire&&) noexcept;
    ~Wire();

    // false when the datagram is not from the other end of this wire; it has then changed nothing.
    bool receive(std::string_view datagram, WireTime now);
    void tick(WireTime now);

    // Errors: not open, or too long (4 MiB for a command, one packet for voice and its whisper targets).
    Result<> send_command(std::string_view text, WireTime now);
    Result<> send_voice(const VoicePacket& packet, WireTime now);

    // Something speaks for the other side being gone, or the way to it: it has two seconds to answer, or
    // three times as long as usual. Once the way has changed, older answers prove nothing.
    void doubt(WireTime now, bool way_has_changed = true);
    void close(WireTime now);  // says good-bye once everything sent so far has arrived, or after two seconds

    void set_client_id(std::uint16_t id);  // written into every packet from now on
    // Who the other end has proved to be: the public key of the server, or that of the client's identity.
    // Empty before.
    const std::string& peer_key() const;
    const std::string& transcript() const;  // 32 bytes that both ends know and no other wire has
    WireStatistics statistics() const;

    WireOutput take_output();

  private:
    friend class WireServer;
    struct State;
    explicit Wire(std::unique_ptr<State> state);
    Wire(Conversation conversation, std::string peer_key, std::string transcript);
    std::unique_ptr<State> state;
};

}  // namespace kq
