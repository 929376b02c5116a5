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

// The part of a connection after the handshake, when both sides have the same keys. It is the same for the
// client and the server. Lost commands are sent again. If the line is busy, fewer are sent at the same time
// (congestion control). It has the same functions as a `Wire`.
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

    // The commands in one direction form a stream of bytes. It is sent in numbered pieces like this one.
    struct Piece {
        std::string bytes;
        int sent = 0;  // how often the piece was sent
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
    // The number that a ping contains: the time when it was sent. The pong returns the same number, which
    // shows how long the answer took.
    std::uint64_t stamp(WireTime time) const;
    void read_pong(std::string_view payload);
    void learn_ping(Duration time);
    void wake_by(WireTime time) { output.wake_at = std::min(output.wake_at, time); }

    Opener opener;
    WireOutput output;
    WireTime now, started;
    bool closed = false;
    WireTime good_bye_by = WireTime::max();  // when a closing connection ends at the latest

    // Members for sending commands.
    std::deque<Piece> pieces;  // not confirmed yet; the last piece may still grow until it is sent
    std::uint64_t first_piece = 0;
    std::size_t queued_bytes = 0;
    double window = 10;      // how many pieces may be unconfirmed at the same time
    double slow_from = 256;  // above this size, the window grows only slowly
    WireTime last_shrink;
    // `quickest_answer`: how long the quickest answer to a piece took so far. `quickest_of_group`: the same
    // for the present group of pieces. If even the quickest answer of a group was slow, data wait in a queue
    // somewhere in the network. This queue delays the voice, too, so fewer pieces are sent at once.
    Duration quickest_answer = std::chrono::hours(1), quickest_of_group = Duration::max();
    int group = 0;

    // Members for receiving commands.
    std::uint64_t next_piece = 0;
    std::map<std::uint64_t, std::string> early_pieces;
    std::string stream;  // the beginning of an incomplete command
    bool acknowledgement_due = false;

    // Members that detect a lost connection.
    WireTime last_received, next_ping;
    // `doubted_at`: when the last test of the connection began. `prove_life_by`: the time limit for the other
    // side's answer to this test. If there is no answer by then, the connection counts as lost.
    WireTime doubted_at, prove_life_by = WireTime::max();
    Duration ping, ping_deviation;
    bool ping_known = false;
    WireStatistics counters;
    std::uint64_t counted_id = 0, counted_opened = 0;
};

}  // namespace kq
