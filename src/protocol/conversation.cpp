#include "protocol/conversation.h"

#include "protocol/bytes.h"

namespace kq {
namespace {

using namespace std::chrono_literals;
using std::chrono::duration_cast;
using std::chrono::microseconds;

constexpr std::size_t piece_header_size = 6;
constexpr std::size_t max_piece_size = max_payload_size - piece_header_size;
// The largest number of pieces that may be on their way. The receiver does not store pieces that are further
// ahead.
constexpr std::uint64_t max_window = 256;
// If the other side has not confirmed this many bytes, the connection is closed.
constexpr std::size_t max_queued_bytes = 32 << 20;
// Congestion control measures the network's delay once for every group of this many pieces. Only the quickest
// answer of the group counts, because it is closest to the delay of the network itself.
constexpr int group_size = 8;
// the largest delay that our data may cause by filling queues in the network
constexpr auto longest_queue = 20ms;
// If a piece was sent this often without an answer, the connection counts as lost. But that takes at least
// the time `least_patience`: on a slow line, other pieces may block the line during all of these attempts.
constexpr int max_attempts = 25;
constexpr auto least_patience = 45s;

constexpr auto ping_interval = 1s;
// If no packet has arrived for this long, pings are sent more often. Otherwise a few lost packets could end
// the connection.
constexpr auto anxious_after = 2s;
constexpr auto anxious_interval = 250ms;
constexpr auto silence_limit = 6s;
// time limit for the answer to a test of the connection; longer on slow lines
constexpr auto time_to_prove_life = 2s;
constexpr auto longest_resend_delay = 2s;
constexpr auto good_bye_time = 2s;

const Error no_answer = make_error("failure.serverSilentNow", failure::silence);

}  // namespace

Conversation::Conversation(const SessionKeys& keys, WireTime now)
    : sealer(keys.sending),
      opener(keys.receiving),
      now(now),
      started(now),
      last_shrink(now),
      last_received(now),
      next_ping(now),
      ping(200ms),
      ping_deviation(50ms) {
    output.arrivals.push_back(WireOutput::Opened{});
}

void Conversation::send(const PacketHeader& header, std::string_view payload) {
    output.datagrams.push_back(sealer.seal(header, payload));
    counters.bytes_sent += output.datagrams.back().size();
    ++counters.packets_sent;
}

Result<> Conversation::send_command(std::string_view text, WireTime time) {
    now = time;
    if (closed || good_bye_by != WireTime::max()) return fail("failure.notConnected");
    if (text.size() > max_command_size) return fail("failure.commandTooLong");
    if (queued_bytes > max_queued_bytes) {
        finish({.text = "Timeout: Die Gegenseite nimmt nichts mehr an", .kind = failure::silence});
        return fail("failure.notConnected");
    }
    std::string length;
    put_number(length, text.size(), 4);
    queued_bytes += length.size() + text.size();
    for (auto rest : {std::string_view(length), text})
        while (!rest.empty()) {
            if (pieces.empty() || pieces.back().sent || pieces.back().bytes.size() == max_piece_size)
                pieces.emplace_back();
            auto& bytes = pieces.back().bytes;
            auto part = rest.substr(0, max_piece_size - bytes.size());
            bytes += part;
            rest.remove_prefix(part.size());
        }
    return {};
}

Result<> Conversation::send_voice(const VoicePacket& voice, WireTime time) {
    now = time;
    if (closed) return fail("failure.notConnected");
    auto payload = TRY(voice_payload(voice));
    send({voice.whisper ? PacketType::whisper : PacketType::voice, voice.starts_spurt,
          voice.client_id ? voice.client_id : client_id},
         payload);
    return {};
}

void Conversation::doubt(WireTime time, bool way_has_changed) {
    now = time;
    // If a test of the connection is already running, start it again only if the computer's network has
    // changed. Attackers can fake all other reasons for a test. They could start the test again and again, so
    // that it would never end.
    if (prove_life_by != WireTime::max() && !way_has_changed) return;
    doubted_at = now;
    prove_life_by = now + std::max<Duration>(time_to_prove_life, 3 * ping);
    next_ping = now;
}

void Conversation::close(WireTime time) {
    now = time;
    if (good_bye_by == WireTime::max()) good_bye_by = now + good_bye_time;
}

void Conversation::finish(Error reason) {
    if (std::exchange(closed, true)) return;
    output.arrivals.push_back(WireOutput::Closed{std::move(reason)});
}

// Sends all pieces that are due, the oldest first. At most `window` pieces may be unconfirmed at the same
// time.
void Conversation::send_pieces() {
    double on_the_way = 0;
    bool lost = false;
    auto number = first_piece;
    for (auto& piece : pieces) {
        if (on_the_way >= window) break;
        ++number;
        if (piece.arrived) continue;
        ++on_the_way;
        if (piece.sent && now < piece.resend_at) {
            wake_by(piece.resend_at);
            continue;
        }
        if (!piece.sent) piece.first_sent_at = now;
        if (piece.sent >= max_attempts && now - piece.first_sent_at >= least_patience)
            return finish(no_answer);
        lost |= piece.sent > 0;
        auto delay = (ping + 4 * ping_deviation + 100ms) * (1 << std::min(piece.sent, 8));
        ++piece.sent;
        piece.sent_at = now;
        piece.resend_at = now + std::min<Duration>(delay, longest_resend_delay);
        wake_by(piece.resend_at);
        std::string payload;
        payload.reserve(piece_header_size + piece.bytes.size());
        put_number(payload, number - 1, piece_header_size);
        payload += piece.bytes;
        send(PacketType::command, payload);
    }
    // Pieces were lost, so allow fewer at once. But allow at least 16, because some lines lose packets all
    // the time.
    if (lost) send_less(16);
}

void Conversation::send_less(double at_least) {
    if (now - last_shrink <= ping) return;
    window = slow_from = std::min(window, std::max(0.7 * window, at_least));
    last_shrink = now;
}

void Conversation::read_piece(std::string_view payload) {
    ByteReader reader{payload};
    auto number = reader.number(piece_header_size);
    if (!reader.ok || number >= next_piece + max_window) return;
    acknowledgement_due = true;
    if (number < next_piece) return;
    if (number > next_piece) {
        if (early_pieces.try_emplace(number, reader.rest).second) counters.last_piece = now;
        return;
    }
    counters.last_piece = now;
    ++next_piece;
    read_stream(reader.rest);
    for (auto piece = early_pieces.begin(); piece != early_pieces.end() && piece->first == next_piece;
         piece = early_pieces.erase(piece)) {
        ++next_piece;
        read_stream(piece->second);
    }
}

void Conversation::read_stream(std::string_view bytes) {
    if (closed) return;
    stream += bytes;
    ByteReader reader{stream};
    while (reader.rest.size() >= 4) {
        auto command = reader;
        auto length = command.number(4);
        if (length > max_command_size) return finish({"Die Gegenseite hat einen zu langen Befehl gesendet"});
        if (command.rest.size() < length) break;
        output.arrivals.push_back(std::string(command.take(length)));
        reader = command;
    }
    stream.erase(0, stream.size() - reader.rest.size());
}

// Sends the number of the next missing piece, and a bit for each piece after it: 1 = this piece has already
// arrived.
void Conversation::send_acknowledgement() {
    std::string payload;
    put_number(payload, next_piece, piece_header_size);
    for (auto& [number, bytes] : early_pieces) {
        auto bit = number - next_piece - 1;
        payload.resize(std::max(payload.size(), std::size_t(piece_header_size + bit / 8 + 1)));
        payload[piece_header_size + bit / 8] |= char(1 << (bit % 8));
    }
    send(PacketType::acknowledge, payload);
}

void Conversation::read_acknowledgement(std::string_view payload) {
    ByteReader reader{payload};
    auto next = reader.number(piece_header_size);
    if (!reader.ok) return;
    int arrived = 0;
    auto mark = [&](Piece& piece) {
        if (!piece.sent || std::exchange(piece.arrived, true)) return;
        ++arrived;
        if (piece.sent == 1) {
            quickest_of_group = std::min(quickest_of_group, now - piece.sent_at);
            ++group;
            learn_ping(now - piece.sent_at);
        }
        queued_bytes -= piece.bytes.size();
        piece.bytes = {};
    };
    for (std::size_t i = 0; i < pieces.size() && first_piece + i < next; ++i) mark(pieces[i]);

    std::uint64_t last = 0;  // index of the last piece that has arrived although an earlier one is missing
    for (std::size_t bit = 0; bit < reader.rest.size() * 8; ++bit) {
        if (!(reader.rest[bit / 8] >> (bit % 8) & 1) || next + 1 + bit < first_piece) continue;
        auto place = next + 1 + bit - first_piece;
        if (place >= pieces.size()) break;
        mark(pieces[place]);
        last = place;
    }
    // Fast retransmit: if three later pieces have arrived, but this one has not, it is probably lost. So it
    // is sent again at once, without waiting for `resend_at`. If answer times vary strongly, the piece may
    // only be late, so wait a little longer.
    for (std::size_t i = 0; i + 3 <= last; ++i)
        if (!pieces[i].arrived && now - pieces[i].sent_at >= ping + 2 * ping_deviation)
            pieces[i].resend_at = now;

    while (!pieces.empty() && pieces.front().arrived) {
        pieces.pop_front();
        ++first_piece;
    }
    window = std::min<double>(window + (window < slow_from ? arrived : arrived / window), max_window);
    if (group < group_size) return;
    quickest_answer = std::min(quickest_answer, quickest_of_group);
    auto queue = quickest_of_group - quickest_answer - ping_deviation;
    if (queue > longest_queue) send_less(group_size);
    if (queue > longest_queue / 4) slow_from = std::min(slow_from, window);
    quickest_of_group = Duration::max();
    group = 0;
}

std::uint64_t Conversation::stamp(WireTime time) const {
    return std::uint64_t(duration_cast<microseconds>(time - started).count());
}

void Conversation::read_pong(std::string_view payload) {
    ByteReader reader{payload};
    auto sent = reader.number(8), age = stamp(now) - sent;
    // Ignore a pong that does not answer one of our recent pings.
    if (!reader.ok || age > std::uint64_t(microseconds(silence_limit).count())) return;
    learn_ping(microseconds(age));
    // Only an answer to a ping that was sent since the last test began ends this test. It proves that the
    // other side still receives our packets. Other packets do not prove that: the other side may still send
    // them even if ours no longer arrive.
    if (sent >= stamp(doubted_at)) prove_life_by = WireTime::max();
}

void Conversation::learn_ping(Duration time) {
    if (!std::exchange(ping_known, true)) {
        ping = time;
        ping_deviation = time / 2;
    }
    ping_deviation = (3 * ping_deviation + std::chrono::abs(ping - time)) / 4;
    ping = (7 * ping + time) / 8;
}

bool Conversation::receive(std::string_view datagram, WireTime time) {
    auto packet = opener.open(datagram);
    if (!packet) return false;
    now = last_received = time;
    ++counters.packets_received;
    counters.bytes_received += datagram.size();
    if (closed) return true;
    switch (packet->header.type) {
        case PacketType::command:
            read_piece(packet->payload);
            break;
        case PacketType::acknowledge:
            read_acknowledgement(packet->payload);
            break;
        case PacketType::ping:
            send(PacketType::pong, packet->payload.substr(0, 8));
            break;
        case PacketType::pong:
            read_pong(packet->payload);
            break;
        case PacketType::voice:
        case PacketType::whisper:
            if (auto voice = read_voice(packet->header, packet->payload))
                output.arrivals.push_back(*std::move(voice));
            break;
        case PacketType::close:
            finish(make_error("failure.closedByServer"));
            break;
        default:
            break;
    }
    return true;
}

void Conversation::keep_alive() {
    auto end = std::min(last_received + silence_limit, prove_life_by);
    if (now >= end) return finish(no_answer);
    wake_by(end);
    if (now >= next_ping) {
        std::string payload;
        put_number(payload, stamp(now), 8);
        send(PacketType::ping, payload);
        // New answers can only lower `quickest_answer`, but the network may have become slower since. So
        // raise it a little with each ping.
        quickest_answer += 1ms;
        bool is_anxious = now - last_received >= anxious_after || prove_life_by != WireTime::max();
        next_ping = now + (is_anxious ? anxious_interval : ping_interval);

        if (auto sent = opener.highest_id - counted_id; sent > 0) {
            double received = double(opener.opened - counted_opened);
            counters.loss += (std::max(0.0, 1 - received / double(sent)) - counters.loss) / 8;
            counted_id = opener.highest_id;
            counted_opened = opener.opened;
        }
    }
    wake_by(next_ping);
}

WireStatistics Conversation::statistics() const {
    auto result = counters;
    if (ping_known) {
        result.ping = duration_cast<microseconds>(ping);
        result.ping_deviation = duration_cast<microseconds>(ping_deviation);
    }
    return result;
}

WireOutput Conversation::take_output() {
    if (!closed) keep_alive();
    if (!closed) send_pieces();
    if (std::exchange(acknowledgement_due, false)) send_acknowledgement();
    if (!closed && good_bye_by != WireTime::max()) {
        if (pieces.empty() || now >= good_bye_by) {
            // Send the packet "close" three times, because the other side does not confirm it.
            for (int i = 0; i < 3; ++i) send(PacketType::close, {});
            finish({"Getrennt"});
        }
        wake_by(good_bye_by);
    }
    if (closed) output.wake_at = WireTime::max();
    return std::exchange(output, {});
}

}  // namespace kq
