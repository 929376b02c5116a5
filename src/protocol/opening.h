#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "protocol/conversation.h"
#include "protocol/key.h"

namespace kq {

// The four packets with which a link begins; README.md beside this file tells their fields and why they are
// as they are. Client and server share this page.

constexpr std::string_view protocol_version = "KQ01";
constexpr std::size_t nonce_size = 16;
constexpr std::size_t cookie_size = 24;
constexpr std::size_t solution_size = 8;
constexpr std::size_t hello_size = 80;  // padded: no answer of the opening is longer than its question
constexpr std::size_t puzzle_size = header_size + nonce_size + 1 + cookie_size;
constexpr std::size_t open_size =
    header_size + nonce_size + cookie_size + 2 * PrivateKey::public_key_size + solution_size;
constexpr std::size_t accept_size = header_size + tag_size + nonce_size + PrivateKey::public_key_size;

constexpr auto opening_time = std::chrono::seconds(10);  // from the first packet to the shared keys

std::string opening_packet(PacketType type);
std::string random_bytes(std::size_t count);

// The keys of one connection, as the client sees them; the server swaps them. Both secrets come from key
// agreements with the server's fresh key: one with the client's fresh key, one with his identity's key, so
// that only the owner of the identity can calculate them. `transcript` is everything both sides have said.
SessionKeys session_keys(std::string_view fresh_secret, std::string_view identity_secret,
                         std::string_view transcript);

}  // namespace kq
