#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "protocol/conversation.h"
#include "protocol/key.h"

namespace kq {

// The packets that open a wire. README.md beside this file explains their fields and the reasons for them.
// Client and server share this file.

constexpr std::string_view protocol_version = "KQ02";
constexpr std::size_t nonce_size = 16;
constexpr std::size_t cookie_size = 24;
constexpr std::size_t solution_size = 8;
constexpr std::size_t sealed_key_size = PrivateKey::public_key_size + tag_size;
constexpr std::size_t hello_size = 80;  // padded, like "open", so that no answer is longer than its request
constexpr std::size_t puzzle_size = header_size + nonce_size + 1 + cookie_size;
constexpr std::size_t accept_size =
    header_size + nonce_size + PrivateKey::public_key_size + sealed_key_size + tag_size;
constexpr std::size_t open_size = accept_size;
constexpr std::size_t introduce_size = header_size + nonce_size + sealed_key_size + tag_size;

constexpr auto opening_time = std::chrono::seconds(10);  // for each half of the opening

std::string random_bytes(std::size_t count);
std::string opening_packet(PacketType type, std::string_view nonce);  // header and nonce
std::string hello_packet(std::string_view nonce);
std::string puzzle_packet(std::string_view nonce, int level, std::string_view cookie);

// How the two ends of a wire come to their keys: the handshake "XX" of the Noise protocol framework, with
// P-256, AES-256-GCM and SHA-256. Both ends take the same steps in the same order; when a single bit of what
// they have mixed in differs, the next open() fails.
class Handshake {
  public:
    // `packets` are all packets of the opening so far, `fresh_key` is the client's.
    Handshake(std::string_view packets, std::string_view fresh_key);

    void mix_public(std::string_view bytes);
    void mix_secret(std::string_view secret);  // the result of a key agreement
    std::string seal(std::string_view text);
    // Decrypts a text of the other end; none = the other end is not who it claims to be.
    std::optional<std::string> open(std::string_view sealed);

    // Call these after the last step.
    SessionKeys client_keys() const;                        // the server swaps them
    const std::string& transcript() const { return hash; }  // 32 bytes that no other wire has

  private:
    std::string nonce();

    std::string hash, chain, key;
    std::uint64_t uses = 0;  // how often the key was used
};

}  // namespace kq
