#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "protocol/identity.h"
#include "protocol/voice_packet.h"

namespace kq {

using LinkTime = std::chrono::steady_clock::time_point;

// What a link wants from the one who drives it. The rule: after every call on a link, send the datagrams,
// look at what arrived, and call tick() again no later than `wake_at`.
struct LinkOutput {
    struct Opened {};  // keys are agreed; commands may be sent
    struct Closed {
        Error reason;  // the other side is gone, silent, or does not speak our language
    };
    using Arrival = std::variant<Opened, std::string /* one command text */, VoicePacket, Closed>;

    std::vector<std::string> datagrams;
    std::vector<Arrival> arrivals;
    LinkTime wake_at = LinkTime::max();
};

struct LinkStatistics {
    std::chrono::microseconds ping{0};
    std::chrono::microseconds ping_deviation{0};
    std::uint64_t packets_sent = 0, packets_received = 0, bytes_sent = 0, bytes_received = 0;
    double loss = 0;  // share of the other side's packets that did not arrive, 0 to 1
};

// One end of a connection. It does no input or output, has no thread and no clock: datagrams and the time
// go in, datagrams and messages come out. Commands arrive once and in order, or the link closes with a
// reason; voice arrives as it comes.
class Link {
  public:
    // The client's end. `key_offset` is the identity's proof of work.
    static Link connect(const Identity& identity, LinkTime now);
    // The server's end is made by a LinkServer (protocol/link_server.h), which answers the opening packets.

    Link(Link&&) noexcept;
    Link& operator=(Link&&) noexcept;
    ~Link();

    void receive(std::string_view datagram, LinkTime now);
    void tick(LinkTime now);
    void send_command(std::string_view text, LinkTime now);
    void send_voice(const VoicePacket& packet, LinkTime now);
    void send_whisper(const VoicePacket& packet, const WhisperTargets& targets, LinkTime now);
    void close(LinkTime now);  // says good-bye after everything sent so far

    void set_client_id(std::uint16_t id);  // written into every packet from now on
    LinkStatistics statistics() const;

    LinkOutput take_output();

  private:
    friend class LinkServer;
    struct State;
    explicit Link(std::unique_ptr<State> state);
    std::unique_ptr<State> state;
};

}  // namespace kq
