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
constexpr std::string_view server_key = "server-key";  // the server has another key than before
}  // namespace failure

// What the caller must do after each call of a `Wire` function: get the output, send the datagrams, handle
// the received messages, and call `tick` again before `wake_at`.
struct WireOutput {
    struct Opened {  // both sides have the keys, so commands can be sent
        bool operator==(const Opened&) const = default;
    };
    struct Closed {
        Error reason;  // "Getrennt" if this side has called close()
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
    double loss = 0;      // the share of recent packets from the other side that were lost, 0 to 1
    WireTime last_piece;  // when a new piece of a command has last arrived
};

class Conversation;

// One end of an encrypted connection. It has no socket, no thread and no clock: the caller passes datagrams
// and the time, and gets datagrams and messages back. Commands arrive exactly once and in order, or the
// connection closes with a reason. Voice packets may be lost or arrive in another order.
class Wire {
  public:
    // Creates the client's end. A `WireServer` creates the server's end. Fails if the identity's key is
    // invalid. `known_server` is the server's permanent key; empty = accept any. If the server has another
    // key, the connection closes before the server learns who the user is.
    static Result<Wire> connect(const Identity& identity, WireTime now, std::string known_server = {});

    Wire(Wire&&) noexcept;
    Wire& operator=(Wire&&) noexcept;
    ~Wire();

    // Returns false if the datagram does not come from the other end of this connection. It is then ignored.
    bool receive(std::string_view datagram, WireTime now);
    void tick(WireTime now);

    // `send_command` and `send_voice` fail if the connection is not open, or if the data are too long: 4 MiB
    // for a command, and one packet for voice with its whisper targets.
    Result<> send_command(std::string_view text, WireTime now);
    Result<> send_voice(const VoicePacket& packet, WireTime now);

    // Tests whether the connection still works. The other side must answer a ping within two seconds, or
    // within three times the usual answer time if that is longer. Otherwise the connection closes.
    // `way_has_changed` means that the computer now uses another network. Then a test that is already running
    // begins again, and answers to earlier pings do not count.
    void doubt(WireTime now, bool way_has_changed = true);
    // ends the connection after all earlier commands have arrived, or after two seconds
    void close(WireTime now);

    void set_client_id(std::uint16_t id);  // all packets that are sent from now on contain this id
    // The public key with which the other side has proved its identity: the server's key, or that of the
    // user's identity. Empty until then.
    const std::string& peer_key() const;
    const std::string& transcript() const;  // 32 bytes that only both sides know, unique for this connection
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
