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

// The bytes of every packet; README.md beside this file has the whole format.

constexpr std::size_t max_packet_size = 1200;
constexpr std::size_t header_size = 9;
constexpr std::size_t tag_size = 16;
constexpr std::size_t max_payload_size = max_packet_size - header_size - tag_size;

enum class PacketType : std::uint8_t {
    hello = 0,  // the opening: these four are not encrypted, nor is "introduce"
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
std::optional<PacketHeader> read_header(std::string_view packet);  // none = no packet of this protocol

// The part of a voice or whisper packet after the header. Too much for one packet is an error.
Result<std::string> voice_payload(const VoicePacket& voice);
std::optional<VoicePacket> read_voice(const PacketHeader& header, std::string_view payload);

// Encrypts the packets of one direction. Each packet gets a new id, so that a key is never used twice with
// one id.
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

// Decrypts the packets of a `Sealer` that has the same key. A packet that comes twice is opened only once.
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
    std::optional<Packet> open(std::string_view packet);  // none: forged, damaged or seen before

    std::uint64_t highest_id = 0;
    std::uint64_t opened = 0;  // number of packets so far

  private:
    static constexpr std::uint64_t window = 4096;  // packets that are this far behind the newest are dropped
    bool is_new(std::uint64_t id) const;
    void remember(std::uint64_t id);

    struct Buffer;
    std::unique_ptr<Botan::AEAD_Mode> cipher;
    std::unique_ptr<Buffer> buffer;
    std::array<std::uint64_t, window / 64> seen{};  // a ring of bits, one for each id of the window
};

}  // namespace kq
