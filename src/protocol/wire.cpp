/*
 * Runs the client's handshake and then hands over to an encrypted conversation. Received datagrams
 * change the state, and `take_output` turns that state and the stored time into datagrams,
 * arrivals and the next wake-up time. `Opening` keeps one current packet and repeats it until the
 * next step replaces it: first the hello, then the solved puzzle, then the introduction. The
 * server's accept creates the `Conversation`, but `Opening` lives on to repeat the introduction
 * until the first encrypted packet arrives. A `Wire` made by the server has a conversation from
 * the start and no opening.
 */
#include "protocol/wire.h"

#include "protocol/bytes.h"
#include "protocol/opening.h"
#include "protocol/work.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

// how many solutions of the puzzle are tried in one call; this takes about a millisecond
constexpr int attempts_at_once = 4096;
// if the server does not answer within this time, the handshake begins again: the server may have restarted
constexpr auto patience = 3s;
constexpr int highest_puzzle_level = 20;  // takes a quarter of a second; real servers never ask for more

}  // namespace

// The client's side of the handshake. It greets the server, solves its puzzle and checks the server's key.
// Only then does it tell the server who the user is. After that, both sides have the same keys.
class Opening {
  public:
    Opening(PrivateKey identity_, std::string known_server_, WireTime now)
        : identity(std::move(identity_)),
          fresh(PrivateKey::generate()),
          known_server(std::move(known_server_)),
          nonce(random_bytes(nonce_size)),
          hello(hello_packet(nonce)),
          give_up_at(now + opening_time) {
        say(hello, now);
    }

    bool receive(std::string_view datagram, WireTime now, std::optional<Conversation>& conversation) {
        auto header = read_header(datagram);
        if (!header || !datagram.starts_with(opening_packet(header->type, nonce))) return false;
        if (header->type == PacketType::puzzle && datagram.size() == puzzle_size)
            return read_puzzle(datagram);
        if (header->type == PacketType::accept && datagram.size() == accept_size)
            return read_accept(datagram, now, conversation);
        return false;
    }

    void give_up(Error reason) { end = WireOutput::Closed{std::move(reason)}; }

    WireOutput take_output(WireTime now) {
        WireOutput output;
        if (now >= give_up_at) give_up(make_error("failure.serverSilent", failure::silence));
        if (end) {
            output.arrivals.push_back(*end);
            return output;
        }
        if (now >= start_again_at) say(hello, now);
        if (puzzle) solve(now);
        if (now >= say_at) {
            output.datagrams.push_back(packet);
            // An unanswered hello or solution goes out after 0, 0.2, 0.6, 1.4 and 2.4 seconds if
            // the caller keeps to `wake_at`. The next time would be 3.4, when `patience` is over
            // and a new hello goes out instead.
            say_at = now + pause;
            pause = std::min<WireTime::duration>(pause * 2, 1s);
        }
        // While a puzzle is open, ask to be called again at once. This cuts the work into short
        // slices, and the caller can do other things between them.
        output.wake_at = puzzle ? now : std::min(say_at, give_up_at);
        return output;
    }

    std::string server_key, transcript;  // empty until the server has proved its identity

  private:
    void say(std::string bytes, WireTime now) {
        packet = std::move(bytes);
        say_at = now;
        start_again_at = now + patience;
        pause = 200ms;
    }

    bool read_puzzle(std::string_view datagram) {
        ByteReader reader{datagram.substr(header_size + nonce_size)};
        auto level = int(reader.number(1));
        // Each level doubles the work, and this byte could ask for up to 255.
        if (level > highest_puzzle_level) return false;
        // Do nothing if the client is already solving the puzzle, or has solved it.
        if (puzzle || packet != hello) return true;
        puzzle_level = level;
        // Keep the whole packet, because `read_accept` feeds it to the handshake and the server
        // uses the same bytes.
        asked = datagram;
        answer = opening_packet(PacketType::open, datagram.substr(header_size)) + fresh.public_key();
        // The work covers everything after the header except the solution, including the fresh
        // key. The server cuts out the same bytes to check it.
        puzzle.emplace(std::string_view(answer).substr(header_size));
        return true;
    }

    // At level 12 about one number in 4096 fits, so a call succeeds about two times in three.
    // Level 20 takes about 256 calls on average. `solution` goes on from where the last call
    // stopped.
    void solve(WireTime now) {
        for (int i = 0; i < attempts_at_once; ++i, ++solution)
            if (puzzle->level(solution) >= puzzle_level) {
                put_number(answer, solution, solution_size);
                answer.resize(open_size);
                puzzle.reset();
                return say(std::move(answer), now);
            }
    }

    bool read_accept(std::string_view datagram, WireTime now, std::optional<Conversation>& conversation) {
        // An accept counts only while the solved puzzle is the current packet. A repeated one that
        // comes after the introduction must not replace the keys already in use.
        if (read_header(packet)->type != PacketType::open) return false;
        ByteReader reader{datagram.substr(header_size + nonce_size)};
        auto his_fresh_key = reader.take(PrivateKey::public_key_size);
        auto fresh_secret = fresh.agree_with(his_fresh_key);
        if (!fresh_secret) return false;
        // From here on, both sides mix in the same values in the same order, see
        // `WireServer::accept`. If one differs, the sealed parts cannot be opened.
        Handshake handshake(hello + asked + packet, fresh.public_key());
        handshake.mix_public(his_fresh_key);
        handshake.mix_secret(*fresh_secret);
        auto his_key = handshake.open(reader.take(sealed_key_size));
        auto his_secret = his_key ? fresh.agree_with(*his_key) : fail("");
        if (!his_secret) return false;
        handshake.mix_secret(*his_secret);
        // The last secret needs the private key that belongs to `his_key`, so opening this part
        // proves the server's identity.
        if (!handshake.open(reader.rest)) return false;

        server_key = *his_key;
        if (!known_server.empty() && server_key != known_server) {
            give_up(make_error("failure.serverKeyChanged", failure::server_key));
            // True, because the datagram is genuine. So `Wire::receive` still copies the new key
            // to `peer_key`, although the connection closes.
            return true;
        }
        auto introduction =
            opening_packet(PacketType::introduce, nonce) + handshake.seal(identity.public_key());
        handshake.mix_secret(*identity.agree_with(his_fresh_key));
        // Sealing an empty text proves that the client owns the identity's private key, since the
        // secret just mixed in depends on it.
        introduction += handshake.seal({});
        transcript = handshake.transcript();
        conversation.emplace(handshake.client_keys(), now);
        say(std::move(introduction), now);
        // The keys are now fixed, so the handshake must not begin again with a hello. The
        // introduction is repeated until the server answers or the new time limit ends.
        start_again_at = WireTime::max();
        give_up_at = now + opening_time;
        return true;
    }

    PrivateKey identity, fresh;
    std::string known_server;
    std::string nonce, hello;
    WireTime give_up_at;
    std::optional<WireOutput::Closed> end;

    std::string packet;  // the client's last packet, which is sent again until the server answers
    WireTime say_at, start_again_at;
    WireTime::duration pause;

    std::optional<WorkMeter> puzzle;  // set until the puzzle is solved
    int puzzle_level = 0;
    std::uint64_t solution = 0;
    std::string asked, answer;
};

struct Wire::State {
    std::optional<Opening> opening;            // set until the server's first encrypted packet
    std::optional<Conversation> conversation;  // set when both sides have the keys
    std::string peer_key, transcript;
    WireTime now;
};

Result<Wire> Wire::connect(const Identity& identity, WireTime now, std::string known_server) {
    auto state = std::make_unique<State>();
    state->opening.emplace(TRY(PrivateKey::from_text(identity.private_key)), std::move(known_server), now);
    state->now = now;
    return Wire(std::move(state));
}

Wire::Wire(Conversation conversation, std::string peer_key, std::string transcript)
    : state(std::make_unique<State>()) {
    state->conversation = std::move(conversation);
    state->peer_key = std::move(peer_key);
    state->transcript = std::move(transcript);
}

Wire::Wire(std::unique_ptr<State> state) : state(std::move(state)) {}
Wire::Wire(Wire&&) noexcept = default;
Wire& Wire::operator=(Wire&&) noexcept = default;
Wire::~Wire() = default;

bool Wire::receive(std::string_view datagram, WireTime now) {
    state->now = now;
    if (state->conversation) {
        if (!state->conversation->receive(datagram, now)) return false;
        // The first accepted packet shows that the server has the introduction, so repeating it
        // can stop.
        state->opening.reset();
        return true;
    }
    if (!state->opening || !state->opening->receive(datagram, now, state->conversation)) return false;
    state->peer_key = state->opening->server_key;
    state->transcript = state->opening->transcript;
    return true;
}

void Wire::tick(WireTime now) {
    state->now = now;
    if (state->conversation) state->conversation->tick(now);
}

Result<> Wire::send_command(std::string_view text, WireTime now) {
    if (!state->conversation) return fail("failure.notConnected");
    return state->conversation->send_command(text, now);
}

Result<> Wire::send_voice(const VoicePacket& packet, WireTime now) {
    if (!state->conversation) return fail("failure.notConnected");
    return state->conversation->send_voice(packet, now);
}

void Wire::doubt(WireTime now, bool way_has_changed) {
    if (state->conversation) state->conversation->doubt(now, way_has_changed);
}

void Wire::close(WireTime now) {
    state->now = now;
    if (state->conversation)
        state->conversation->close(now);
    else if (state->opening)
        state->opening->give_up({"Getrennt"});
}

void Wire::set_client_id(std::uint16_t id) {
    if (state->conversation) state->conversation->client_id = id;
}

const std::string& Wire::peer_key() const {
    return state->peer_key;
}

const std::string& Wire::transcript() const {
    return state->transcript;
}

WireStatistics Wire::statistics() const {
    return state->conversation ? state->conversation->statistics() : WireStatistics();
}

WireOutput Wire::take_output() {
    WireOutput output;
    if (state->opening) {
        output = state->opening->take_output(state->now);
        // The only arrival that `Opening` can give is `Closed`. The conversation is dropped too,
        // so that nothing follows it.
        if (!output.arrivals.empty()) {
            state->opening.reset();
            state->conversation.reset();
        }
    }
    if (!state->conversation) return output;
    auto more = state->conversation->take_output();
    // The introduction goes before the encrypted packets, because the server has no keys for them
    // until it has read it.
    std::ranges::move(more.datagrams, std::back_inserter(output.datagrams));
    std::ranges::move(more.arrivals, std::back_inserter(output.arrivals));
    output.wake_at = std::min(output.wake_at, more.wake_at);
    return output;
}

}  // namespace kq
