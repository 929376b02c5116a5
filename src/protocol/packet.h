#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "protocol/voice_packet.h"

namespace Botan {
class AEAD_Mode;
}

namespace kq {

// Functions for the bytes of a packet. README.md in this folder describes the whole format.

constexpr std::size_t max_packet_size = 1200;
constexpr std::size_t header_size = 9;
constexpr std::size_t tag_size = 16;
constexpr std::size_t max_payload_size = max_packet_size - header_size - tag_size;

enum class PacketType : std::uint8_t {
    // `hello`, `puzzle`, `open` and `accept` are the first packets of a connection. They and `introduce` are
    // not encrypted.
    hello = 0,
    puzzle = 1,
    open = 2,
    accept = 3,
    command = 4,
    acknowledge = 5,
    ping = 6,
    pong = 7,
    voice = 8,
    whisper = 9,
    close = 10,
    introduce = 11,
};

struct PacketHeader {
    PacketType type = PacketType::hello;
    bool starts_spurt = false;
    std::uint16_t client_id = 0;
    std::uint64_t id = 0;  // 48 bits
};

void put_header(std::string& packet, const PacketHeader& header);
std::optional<PacketHeader> read_header(std::string_view packet);  // nullopt = not a packet of this protocol

// Returns the content of a voice or whisper packet, without the header. Fails if it does not fit into one
// packet.
Result<std::string> voice_payload(const VoicePacket& voice);
std::optional<VoicePacket> read_voice(const PacketHeader& header, std::string_view payload);

// Encrypts all packets of one direction. Each packet gets a new id, because a key must never be used twice
// with the same id.
class Sealer {
  public:
    explicit Sealer(std::string_view key);
    Sealer(Sealer&&) noexcept;
    Sealer& operator=(Sealer&&) noexcept;
    ~Sealer();
    std::string seal(PacketHeader header, std::string_view payload);  // sets the id in the header

  private:
    struct Buffer;
    std::unique_ptr<Botan::AEAD_Mode> cipher;
    std::unique_ptr<Buffer> buffer;
    std::uint64_t next_id = 0;
};

// Decrypts the packets from a `Sealer` with the same key. A repeated packet is accepted only once.
class Opener {
  public:
    struct Packet {
        PacketHeader header;
        std::string_view payload;  // valid until the next call
    };

    explicit Opener(std::string_view key);
    Opener(Opener&&) noexcept;
    Opener& operator=(Opener&&) noexcept;
    ~Opener();
    std::optional<Packet> open(std::string_view packet);  // nullopt = fake, damaged or repeated

    std::uint64_t highest_id = 0;
    std::uint64_t opened = 0;  // how many packets were decrypted so far

  private:
    static constexpr std::uint64_t window = 4096;  // packets that are older than this are dropped
    bool is_new(std::uint64_t id) const;
    void remember(std::uint64_t id);

    struct Buffer;
    std::unique_ptr<Botan::AEAD_Mode> cipher;
    std::unique_ptr<Buffer> buffer;
    std::array<std::uint64_t, window / 64> seen{};  // a ring with a bit for each id in the window
};

}  // namespace kq
