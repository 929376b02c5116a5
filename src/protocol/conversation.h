#pragma once

#include <deque>
#include <map>

#include "protocol/packet.h"
#include "protocol/wire.h"

namespace kq {

constexpr std::size_t session_key_size = 16;

struct SessionKeys {
    std::string sending, receiving;
};

// The part of a wire after the opening, when both ends share their keys; the same for client and server. Lost
// commands are sent again, and fewer at a time on a busy line (congestion control). Callers use it like a
// `Wire`.
class Conversation {
  public:
    static constexpr std::size_t max_command_size = 4 << 20;

    Conversation(const SessionKeys& keys, WireTime now);

    bool receive(std::string_view datagram, WireTime now);
    void tick(WireTime time) { now = time; }
    Result<> send_command(std::string_view text, WireTime now);
    Result<> send_voice(const VoicePacket& packet, WireTime now);
    void doubt(WireTime now, bool way_has_changed);
    void close(WireTime now);
    WireStatistics statistics() const;
    WireOutput take_output();

    std::uint16_t client_id = 0;
    Sealer sealer;

  private:
    using Duration = WireTime::duration;

    // The commands of one direction form one stream of bytes, which travels in numbered pieces.
    struct Piece {
        std::string bytes;
        int sent = 0;  // how many times it was sent
        WireTime first_sent_at, sent_at, resend_at;
        bool arrived = false;
    };

    void send(const PacketHeader& header, std::string_view payload);
    void send(PacketType type, std::string_view payload) { send({type, false, client_id}, payload); }
    void send_pieces();
    void send_acknowledgement();
    void send_less(double at_least);
    void keep_alive();
    void finish(Error reason);
    void read_piece(std::string_view payload);
    void read_stream(std::string_view bytes);
    void read_acknowledgement(std::string_view payload);
    std::uint64_t stamp(WireTime time) const;  // the time that a ping carries, and its answer returns
    void read_pong(std::string_view payload);
    void learn_ping(Duration time);
    void wake_by(WireTime time) { output.wake_at = std::min(output.wake_at, time); }

    Opener opener;
    WireOutput output;
    WireTime now, started;
    bool closed = false;
    WireTime good_bye_by = WireTime::max();  // set by close()

    // Sending commands
    std::deque<Piece> pieces;  // not acknowledged yet; the last one may still grow until it is sent
    std::uint64_t first_piece = 0;
    std::size_t queued_bytes = 0;
    double window = 10;      // pieces that may be on their way at once
    double slow_from = 256;  // from this size on the window grows slowly
    WireTime last_shrink;
    // If all pieces of a group were slow, a queue has built up on the way, and it delays the voice, too.
    Duration quickest_answer = std::chrono::hours(1), quickest_of_group = Duration::max();
    int group = 0;

    // Receiving commands
    std::uint64_t next_piece = 0;
    std::map<std::uint64_t, std::string> early_pieces;
    std::string stream;  // the beginning of a command that is not complete yet
    bool acknowledgement_due = false;

    // Life signs
    WireTime last_received, next_ping;
    WireTime doubted_at, prove_life_by = WireTime::max();  // set by doubt()
    Duration ping, ping_deviation;
    bool ping_known = false;
    WireStatistics counters;
    std::uint64_t counted_id = 0, counted_opened = 0;
};

}  // namespace kq
