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

// What the caller must do for a wire. After every call on a wire, take its output, send the datagrams, look
// at what arrived, and call `tick` again no later than `wake_at`.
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
    double loss = 0;      // share of the other side's recent packets that were lost, 0 to 1
    WireTime last_piece;  // when a new piece of a command last arrived
};

class Conversation;

// One end of a connection. It does no input or output, has no thread and no clock: datagrams and the time
// go in, datagrams and messages come out. Commands arrive once and in order, or the wire closes with a
// reason; voice arrives as it comes.
class Wire {
  public:
    // Makes the client's end; the server's end comes from a `WireServer`. Fails when the identity's key
    // cannot be read. If the server has another lasting key than `known_server` (empty = any will do), the
    // wire closes before that server learns anything about the user.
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

    // Call this when the other side, or the network to it, may be gone. The other side must then answer a
    // ping within two seconds, or within three times the usual time if that is longer. `way_has_changed`: the
    // network is another one, so the time begins anew and answers to earlier pings prove nothing.
    void doubt(WireTime now, bool way_has_changed = true);
    void close(WireTime now);  // says good-bye once everything sent so far has arrived, or after two seconds

    void set_client_id(std::uint16_t id);  // written into every packet from now on
    // The public key by which the other end has proved who it is: that of the server, or of the client's
    // identity. Empty before that.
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
