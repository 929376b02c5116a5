/*
 * Answers the packets with which clients open a connection, and hands the caller a Link once a
 * handshake is complete. A hello gets a puzzle and a cookie, and nothing is stored for it. An open
 * packet that brings back the cookie with a solution becomes an entry in `guests`, which also
 * keeps the accept packet for repeats. The link waits there until a later datagram from the same
 * address satisfies it.
 */
#include "protocol/link_server.h"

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

LinkServer::LinkServer() : secret(random_bytes(32)) {}

std::uint64_t LinkServer::time_since_start(LinkTime now) {
    if (!start) start = now;
    return std::uint64_t(std::chrono::duration_cast<milliseconds>(now - *start).count());
}

// The time and a proof that we have sent it to this address as an answer to this nonce.
std::string LinkServer::cookie(std::string_view address, std::string_view nonce, std::uint64_t time) const {
    std::string bytes;
    // The 24 bytes are the time in the clear (8) and the first 16 bytes of the MAC, so accept()
    // can read the time and compute the same cookie again.
    put_number(bytes, time, 8);
    auto mac = Botan::MessageAuthenticationCode::create_or_throw("HMAC(SHA-256)");
    mac->set_key(raw(secret), secret.size());
    mac->update(bytes);
    mac->update(std::string(nonce));
    mac->update(std::string(address));
    auto proof = mac->final();
    return bytes.append(proof.begin(), proof.begin() + cookie_size - 8);
}

std::string LinkServer::invite(std::string_view address, std::string_view datagram, LinkTime now) {
    ByteReader reader{datagram.substr(header_size)};
    if (reader.take(protocol_version.size()) != protocol_version) return {};
    auto nonce = reader.take(nonce_size);
    auto answer = opening_packet(PacketType::puzzle).append(nonce);
    put_number(answer, std::uint64_t(puzzle_level), 1);
    return answer + cookie(address, nonce, time_since_start(now));
}

std::string LinkServer::accept(std::string_view address, std::string_view datagram, LinkTime now) {
    if (now >= next_sweep) {
        std::erase_if(guests, [&](auto& guest) { return now >= guest.second.forget_at; });
        next_sweep = now + std::chrono::seconds(1);
    }
    // The whole datagram is part of the name, so a repeated open packet gets the same accept bytes
    // again and no second key pair or link.
    std::pair<std::string, std::string> name(address, datagram);
    if (auto known = guests.find(name); known != guests.end()) return known->second.accept;

    auto fields = datagram.substr(header_size);
    ByteReader reader{fields};
    auto nonce = reader.take(nonce_size);
    auto his_cookie = reader.take(cookie_size);
    auto identity_key = reader.take(PrivateKey::public_key_size);
    auto fresh_key = reader.take(PrivateKey::public_key_size);
    auto solution = reader.number(solution_size);

    auto issued = ByteReader{his_cookie}.number(8);
    auto time = time_since_start(now);
    // `issued > time` is tested first because the unsigned subtraction would wrap. With `issued`
    // 2000, a `time` of 12000 still passes and 12001 does not.
    if (issued > time || milliseconds(time - issued) > opening_time) return {};
    auto expected = cookie(address, nonce, issued);
    if (!Botan::constant_time_compare(raw(expected), raw(his_cookie), cookie_size)) return {};
    // The work covers all fields before the solution, so a solution found for one cookie and pair
    // of keys does not carry over to others.
    if (WorkMeter(fields.substr(0, fields.size() - solution_size)).level(solution) < puzzle_level) return {};
    if (guests.size() >= max_guests) return {};

    auto key = PrivateKey::generate();
    auto fresh_secret = key.agree_with(fresh_key);
    auto identity_secret = key.agree_with(identity_key);
    if (!fresh_secret || !identity_secret) return {};
    auto public_key = key.public_key();
    auto keys = session_keys(*fresh_secret, *identity_secret, std::string(datagram) + public_key);
    std::swap(keys.sending, keys.receiving);
    Conversation conversation(keys, now);
    Guest guest;
    // Seal before the conversation is moved into the link. The public key stays outside the seal,
    // because the client needs it to derive the keys.
    guest.accept = conversation.sealer.seal({PacketType::accept}, {}).append(nonce) + public_key;
    guest.link = Link(std::move(conversation), std::string(identity_key));
    guest.forget_at = now + opening_time;
    return guests.emplace(std::move(name), std::move(guest)).first->second.accept;
}

LinkServer::Answer LinkServer::receive(std::string_view address, std::string_view datagram, LinkTime now) {
    Answer answer;
    auto header = read_header(datagram);
    if (!header) return answer;
    if (header->type == PacketType::hello && datagram.size() == hello_size) {
        answer.datagram = invite(address, datagram, now);
    } else if (header->type == PacketType::open && datagram.size() == open_size) {
        answer.datagram = accept(address, datagram, now);
    } else {
        // An empty datagram sorts before all others, so the loop starts at the first guest of this
        // address.
        for (auto guest = guests.lower_bound({std::string(address), {}});
             guest != guests.end() && guest->first.first == address; ++guest)
            if (auto& link = guest->second.link; link && link->receive(datagram, now)) {
                // The entry stays without its link until a sweep, so a late repeat of the open
                // packet still gets its answer.
                answer.link = std::move(*link);
                link.reset();
                break;
            }
    }
    return answer;
}

}  // namespace kq
