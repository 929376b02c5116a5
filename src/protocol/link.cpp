/*
 * Carries a connection from the first hello to its end. `Opening` repeats one packet until the
 * server's answer allows the next step: hello, puzzle, open, accept. Then a `Conversation` takes
 * its place, and `Link` passes the calls on to whichever of the two exists. `receive`, `tick` and
 * `close` only change the state and the time; datagrams and events come out of `take_output`, so
 * call it after them.
 */
#include "protocol/link.h"

#include "protocol/bytes.h"
#include "protocol/opening.h"
#include "protocol/work.h"

namespace kq {
namespace {

using namespace std::chrono_literals;

constexpr int attempts_at_once = 4096;  // at the puzzle: about a millisecond
constexpr auto patience = 3s;  // then the server may have started anew and know nothing of the puzzle
constexpr int highest_puzzle_level = 20;  // a quarter of a second; nobody honest asks for more

}  // namespace

// The client's way to the shared keys: says hello, solves the puzzle, sends his public keys, and calculates
// the session's keys from the server's.
class Opening {
  public:
    // Nothing is sent yet: `say` makes the hello due at once, and the first `take_output` hands it
    // out. The nonce stays the same for the whole opening, and both answers of the server must
    // repeat it.
    Opening(PrivateKey identity_, LinkTime now)
        : identity(std::move(identity_)),
          fresh(PrivateKey::generate()),
          nonce(random_bytes(nonce_size)),
          give_up_at(now + opening_time) {
        hello = opening_packet(PacketType::hello).append(protocol_version).append(nonce);
        hello.resize(hello_size);
        say(hello, now);
    }

    bool receive(std::string_view datagram, LinkTime now, std::optional<Conversation>& conversation) {
        auto header = read_header(datagram);
        if (!header) return false;
        // The exact sizes matter: `read_puzzle` and `read_accept` take their fields without asking
        // the reader whether there were enough bytes.
        if (header->type == PacketType::puzzle && datagram.size() == puzzle_size)
            return read_puzzle(datagram);
        if (header->type == PacketType::accept && datagram.size() == accept_size)
            return read_accept(datagram, now, conversation);
        return false;
    }

    // Only notes the reason. The next `take_output` reports it and sends nothing more.
    void give_up(Error reason) { end = LinkOutput::Closed{std::move(reason)}; }

    LinkOutput take_output(LinkTime now) {
        LinkOutput output;
        if (now >= give_up_at)
            give_up({.text = "Timeout: Der Server antwortet nicht", .kind = failure::silence});
        if (end) {
            output.arrivals.push_back(*end);
            return output;
        }
        // The pauses grow from 200ms to 400ms, 800ms and then 1s, so a packet goes out after 0,
        // 0.2, 0.6, 1.4 and 2.4 seconds. At 3.4 seconds `patience` is over, and the hello takes
        // its place. `solve` runs before the check of `say_at`, so a solution found now is sent in
        // this same call.
        if (now >= start_again_at) say(hello, now);
        if (puzzle) solve(now);
        if (now >= say_at) {
            output.datagrams.push_back(packet);
            say_at = now + pause;
            pause = std::min<LinkTime::duration>(pause * 2, 1s);
        }
        // An unsolved puzzle asks to be called again at once. So the work is done in short slices,
        // and the caller can handle other things in between.
        output.wake_at = puzzle ? now : std::min(say_at, give_up_at);
        return output;
    }

  private:
    void say(std::string bytes, LinkTime now) {
        packet = std::move(bytes);
        say_at = now;
        start_again_at = now + patience;
        pause = 200ms;
    }

    bool read_puzzle(std::string_view datagram) {
        ByteReader reader{datagram.substr(header_size)};
        if (reader.take(nonce_size) != nonce) return false;
        auto level = int(reader.number(1));
        auto cookie = reader.take(cookie_size);
        if (level > highest_puzzle_level) return false;
        // The hello is repeated, so several puzzles may arrive. A later one must not replace the
        // one being solved or already answered. After a new start, `packet` is the hello again,
        // and a new puzzle is accepted.
        if (puzzle || read_header(packet)->type == PacketType::open) return true;  // once is enough
        puzzle_level = level;
        answer = opening_packet(PacketType::open).append(nonce).append(cookie);
        answer += identity.public_key() + fresh.public_key();
        // The work covers everything after the header: nonce, cookie and both public keys. The
        // solution is not part of it and is appended in `solve`.
        puzzle.emplace(std::string_view(answer).substr(header_size));
        return true;
    }

    // Tries the next slice of numbers; `solution` remembers the place between calls. By the times
    // given above, level 20 takes about 250 calls. On success, the open packet replaces the hello
    // and gets fresh timers.
    void solve(LinkTime now) {
        for (int i = 0; i < attempts_at_once; ++i, ++solution)
            if (puzzle->level(solution) >= puzzle_level) {
                put_number(answer, solution, solution_size);
                puzzle.reset();
                return say(std::move(answer), now);
            }
    }

    bool read_accept(std::string_view datagram, LinkTime now, std::optional<Conversation>& conversation) {
        auto sealed = datagram.substr(0, header_size + tag_size);
        ByteReader reader{datagram.substr(sealed.size())};
        // An accept counts only while the open packet is being said, because the keys are
        // calculated from exactly these bytes. After a return to the hello, a late accept is
        // ignored.
        if (reader.take(nonce_size) != nonce || read_header(packet)->type != PacketType::open) return false;
        auto server_key = reader.rest;
        auto fresh_secret = fresh.agree_with(server_key);
        auto identity_secret = identity.agree_with(server_key);
        if (!fresh_secret || !identity_secret) return false;
        // Both secrets go into the keys: the one from `fresh` is new for each opening, and the one
        // from `identity` ties the keys to the user's lasting key.
        auto keys = session_keys(*fresh_secret, *identity_secret, packet + std::string(server_key));
        // The sealed part is the server's first packet under the new keys and proves that he knows them.
        Conversation begun(keys, now);
        // `conversation` is set only after this check. If it fails, the opening goes on as if
        // nothing had arrived.
        if (!begun.receive(sealed, now)) return false;
        conversation = std::move(begun);
        return true;
    }

    PrivateKey identity, fresh;
    std::string nonce;
    LinkTime give_up_at;
    std::optional<LinkOutput::Closed> end;

    std::string hello;
    std::string packet;  // said again and again until the server answers
    LinkTime say_at, start_again_at;
    LinkTime::duration pause;

    std::optional<WorkMeter> puzzle;  // while it is not solved
    int puzzle_level = 0;
    std::uint64_t solution = 0;
    std::string answer;
};

// At most one of `opening` and `conversation` is set between calls. If the opening fails, both are
// empty, and the link stays dead. `peer_key` is filled only by the constructor that takes a
// finished conversation, so it is empty after `connect`.
struct Link::State {
    std::optional<Opening> opening;
    std::optional<Conversation> conversation;  // once the keys are agreed
    std::string peer_key;
    LinkTime now;
};

Result<Link> Link::connect(const Identity& identity, LinkTime now) {
    auto state = std::make_unique<State>();
    state->opening.emplace(TRY(PrivateKey::from_text(identity.private_key)), now);
    state->now = now;
    return Link(std::move(state));
}

Link::Link(Conversation conversation, std::string peer_key) : state(std::make_unique<State>()) {
    state->conversation = std::move(conversation);
    state->peer_key = std::move(peer_key);
}

// These members are defined here because `unique_ptr` needs the complete `State` to destroy it. A
// link that was moved from has no state and may only be destroyed or assigned to.
Link::Link(std::unique_ptr<State> state) : state(std::move(state)) {}
Link::Link(Link&&) noexcept = default;
Link& Link::operator=(Link&&) noexcept = default;
Link::~Link() = default;

bool Link::receive(std::string_view datagram, LinkTime now) {
    state->now = now;
    if (state->conversation) return state->conversation->receive(datagram, now);
    if (!state->opening || !state->opening->receive(datagram, now, state->conversation)) return false;
    // The opening wrote the conversation itself, so it can be dropped only after its `receive` has
    // returned.
    if (state->conversation) state->opening.reset();
    return true;
}

void Link::tick(LinkTime now) {
    state->now = now;
    if (state->conversation) state->conversation->tick(now);
}

Result<> Link::send_command(std::string_view text, LinkTime now) {
    if (!state->conversation) return fail("Nicht verbunden");
    return state->conversation->send_command(text, now);
}

Result<> Link::send_voice(const VoicePacket& packet, LinkTime now) {
    if (!state->conversation) return fail("Nicht verbunden");
    return state->conversation->send_voice(packet, now);
}

void Link::close(LinkTime now) {
    state->now = now;
    if (state->conversation)
        state->conversation->close(now);
    else if (state->opening)
        state->opening->give_up({"Getrennt"});
}

void Link::set_client_id(std::uint16_t id) {
    // Before the keys are agreed, the id is dropped, not kept for later.
    if (state->conversation) state->conversation->client_id = id;
}

const std::string& Link::peer_key() const {
    return state->peer_key;
}

LinkStatistics Link::statistics() const {
    return state->conversation ? state->conversation->statistics() : LinkStatistics();
}

LinkOutput Link::take_output() {
    if (state->conversation) return state->conversation->take_output();
    if (!state->opening) return {};
    auto output = state->opening->take_output(state->now);
    // An opening reports an arrival only when it has ended. Dropping it here makes sure that
    // `Closed` is reported once; later calls return an empty output.
    if (!output.arrivals.empty()) state->opening.reset();
    return output;
}

}  // namespace kq
