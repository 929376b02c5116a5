#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "protocol/conversation.h"
#include "protocol/key.h"

namespace kq {

// The first packets of a connection. README.md in this folder explains their fields and the reasons for them.
// The client and the server use the same file.

constexpr std::string_view protocol_version = "KQ02";
constexpr std::size_t nonce_size = 16;
constexpr std::size_t cookie_size = 24;
constexpr std::size_t solution_size = 8;
constexpr std::size_t sealed_key_size = PrivateKey::public_key_size + tag_size;
// The client fills up "hello" and "open" with zeros to these sizes, so that the server's answers are never
// longer than the client's packets. Otherwise attackers could use the server to flood other computers (an
// amplification attack).
constexpr std::size_t hello_size = 80;
constexpr std::size_t puzzle_size = header_size + nonce_size + 1 + cookie_size;
constexpr std::size_t accept_size =
    header_size + nonce_size + PrivateKey::public_key_size + sealed_key_size + tag_size;
constexpr std::size_t open_size = accept_size;
constexpr std::size_t introduce_size = header_size + nonce_size + sealed_key_size + tag_size;

constexpr auto opening_time = std::chrono::seconds(10);  // time limit for each half of the handshake

std::string random_bytes(std::size_t count);
std::string opening_packet(PacketType type, std::string_view nonce);  // header and nonce
std::string hello_packet(std::string_view nonce);
std::string puzzle_packet(std::string_view nonce, int level, std::string_view cookie);

// The handshake with which both sides get the same keys: "XX" of the Noise protocol framework, with P-256,
// AES-256-GCM and SHA-256. Both sides run the same steps in the same order. If a single bit of their data
// differs, the next open() fails.
class Handshake {
  public:
    // Begins the handshake. `packets` contains all packets of the connection so far. `fresh_key` is the
    // client's ephemeral public key.
    Handshake(std::string_view packets, std::string_view fresh_key);

    void mix_public(std::string_view bytes);
    void mix_secret(std::string_view secret);  // `secret` is the result of a key agreement
    std::string seal(std::string_view text);
    // Decrypts a text from the other side. Returns nullopt if the other side is not the one that it claims to
    // be.
    std::optional<std::string> open(std::string_view sealed);

    // The results of the handshake. Call these functions only after its last step.
    SessionKeys client_keys() const;                        // the server must swap `sending` and `receiving`
    const std::string& transcript() const { return hash; }  // 32 bytes, unique for this connection

  private:
    std::string nonce();

    std::string hash, chain, key;
    std::uint64_t uses = 0;  // how often the key has been used
};

}  // namespace kq
