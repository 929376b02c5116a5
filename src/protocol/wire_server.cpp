/*
 * Answers the three packets of a new client and ends with a `Wire` for it. A hello gets a puzzle
 * with a cookie, and the server stores nothing about the client. The solved puzzle brings the
 * cookie back, so the server can rebuild the earlier packets, derive the keys and store a guest.
 * The introduction is then matched to that guest and opened with its keys. Packets that fail a
 * check get no answer.
 */
#include "protocol/wire_server.h"

#include <botan/mac.h>
#include <botan/mem_ops.h>

#include "protocol/bytes.h"
#include "protocol/opening.h"
#include "protocol/work.h"

namespace kq {
namespace {

using std::chrono::milliseconds;

constexpr std::size_t max_guests = 4096;

}  // namespace

WireServer::WireServer(PrivateKey key) : key(std::move(key)), secret(random_bytes(32)) {}

std::uint64_t WireServer::time_since_start(WireTime now) {
    if (!start) start = now;
    return std::uint64_t(std::chrono::duration_cast<milliseconds>(now - *start).count());
}

// Returns a cookie with the time and a signature. The signature proves that this server has created it for
// this address, this puzzle level and this nonce of the client.
std::string WireServer::cookie(std::string_view address, std::string_view nonce, int level,
                               std::uint64_t time) const {
    std::string bytes;
    put_number(bytes, time, 8);
    auto mac = Botan::MessageAuthenticationCode::create_or_throw("HMAC(SHA-256)");
    mac->set_key(raw(secret), secret.size());
    mac->update(bytes);
    mac->update(std::string(nonce));
    mac->update(std::uint8_t(level));
    // The address comes last, because it is the only part without a fixed length. So two different
    // sets of values never give the same bytes.
    mac->update(std::string(address));
    auto proof = mac->final();
    return bytes.append(proof.begin(), proof.begin() + cookie_size - 8);
}

std::string WireServer::invite(std::string_view address, std::string_view datagram, WireTime now) {
    auto nonce = datagram.substr(header_size, nonce_size);
    if (datagram != hello_packet(nonce)) return {};
    return puzzle_packet(nonce, puzzle_level, cookie(address, nonce, puzzle_level, time_since_start(now)));
}

std::string WireServer::accept(std::string_view address, std::string_view datagram, WireTime now) {
    if (now >= next_sweep) {
        std::erase_if(guests, [&](auto& guest) { return now >= guest.second.forget_at; });
        next_sweep = now + std::chrono::seconds(1);
    }
    // A client repeats its packet until it gets an answer. The same packet must get the same
    // answer, because an introduction made for one fresh key does not fit another.
    std::pair<std::string, std::string> name(address, datagram);
    if (auto known = guests.find(name); known != guests.end()) return known->second.accept;

    ByteReader reader{datagram.substr(header_size)};
    auto nonce = reader.take(nonce_size);
    auto level = int(reader.number(1));
    auto his_cookie = reader.take(cookie_size);
    auto his_fresh_key = reader.take(PrivateKey::public_key_size);
    auto question = datagram.substr(header_size, datagram.size() - header_size - reader.rest.size());
    auto solution = reader.number(solution_size);

    auto issued = ByteReader{his_cookie}.number(8);
    auto time = time_since_start(now);
    // Compare first, because the numbers are unsigned: a cookie issued at 5000 and read at 4000
    // would give a huge difference, not -1000.
    if (issued > time || milliseconds(time - issued) > opening_time) return {};
    // Uses the level from the packet, so a cookie stays valid if `puzzle_level` changes in the
    // meantime. A client that alters the level gets another proof.
    auto expected = cookie(address, nonce, level, issued);
    if (!Botan::constant_time_compare(raw(expected), raw(his_cookie), cookie_size)) return {};
    if (WorkMeter(question).level(solution) < level) return {};
    if (guests.size() >= max_guests) return {};

    auto fresh = PrivateKey::generate();
    auto fresh_secret = fresh.agree_with(his_fresh_key);
    auto lasting_secret = key.agree_with(his_fresh_key);
    if (!fresh_secret || !lasting_secret) return {};
    // The server has not kept the first two packets. It rebuilds them from the fields that the
    // client has sent back, and the result must equal the client's bytes exactly.
    Handshake handshake(hello_packet(nonce) + puzzle_packet(nonce, level, his_cookie) + std::string(datagram),
                        his_fresh_key);
    auto answer = opening_packet(PacketType::accept, nonce) + fresh.public_key();
    handshake.mix_public(fresh.public_key());
    handshake.mix_secret(*fresh_secret);
    answer += handshake.seal(key.public_key());
    handshake.mix_secret(*lasting_secret);
    answer += handshake.seal({});
    guests.emplace(std::move(name),
                   Guest{answer, std::move(fresh), std::move(handshake), now + opening_time});
    return answer;
}

// Reads the packet "introduce", in which the client proves the user's identity. Returns the new connection,
// or nullopt.
std::optional<Wire> WireServer::meet(std::string_view address, std::string_view datagram, WireTime now) {
    for (auto known = guests.lower_bound({std::string(address), {}});
         known != guests.end() && known->first.first == address; ++known) {
        auto& guest = known->second;
        auto beginning = opening_packet(PacketType::introduce, guest.accept.substr(header_size, nonce_size));
        if (!guest.handshake || !datagram.starts_with(beginning)) continue;
        ByteReader reader{datagram.substr(beginning.size())};
        auto handshake = *guest.handshake;  // a copy, because a fake packet must not change the original
        auto identity_key = handshake.open(reader.take(sealed_key_size));
        auto identity_secret = identity_key ? guest.fresh.agree_with(*identity_key) : fail("");
        // A client that begins again keeps its nonce but gets a new cookie, so several guests can
        // match. The wrong one fails here, and the loop tries the next.
        if (!identity_secret) continue;
        handshake.mix_secret(*identity_secret);
        if (!handshake.open(reader.rest)) continue;
        // From now on, a repeated introduction creates no second connection. The guest itself
        // stays, to answer repeated `open` packets.
        guest.handshake.reset();
        auto keys = handshake.client_keys();
        // The keys are named from the client's side: what it sends, the server receives.
        std::swap(keys.sending, keys.receiving);
        return Wire(Conversation(keys, now), *identity_key, handshake.transcript());
    }
    return {};
}

WireServer::Answer WireServer::receive(std::string_view address, std::string_view datagram, WireTime now) {
    auto header = read_header(datagram);
    if (!header) return {};
    if (header->type == PacketType::hello && datagram.size() == hello_size)
        return {invite(address, datagram, now), {}};
    if (header->type == PacketType::open && datagram.size() == open_size)
        return {accept(address, datagram, now), {}};
    if (header->type == PacketType::introduce && datagram.size() == introduce_size)
        return {{}, meet(address, datagram, now)};
    return {};
}

}  // namespace kq
