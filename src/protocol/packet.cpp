#include "protocol/packet.h"

#include <botan/aead.h>

#include "protocol/bytes.h"

namespace kq {
namespace {

// The bit for `starts_spurt` in a packet's first byte. The lower four bits contain the packet's type, and the
// other three bits must be 0.
constexpr std::uint8_t spurt_flag = 0x10;

std::unique_ptr<Botan::AEAD_Mode> make_cipher(std::string_view key, Botan::Cipher_Dir direction) {
    auto cipher = Botan::AEAD_Mode::create_or_throw("AES-128/EAX", direction);
    cipher->set_key(raw(key), key.size());
    return cipher;
}

}  // namespace

// The cryptography library Botan needs its own kind of buffer. The buffer is reused, so that packets need no
// new memory.
struct Sealer::Buffer {
    Botan::secure_vector<std::uint8_t> bytes;
};
struct Opener::Buffer {
    Botan::secure_vector<std::uint8_t> bytes;
};

void put_header(std::string& packet, const PacketHeader& header) {
    packet += char(std::uint8_t(header.type) | (header.starts_spurt ? spurt_flag : 0));
    put_number(packet, header.client_id, 2);
    put_number(packet, header.id, 6);
}

std::optional<PacketHeader> read_header(std::string_view packet) {
    if (packet.size() < header_size || packet.size() > max_packet_size) return {};
    ByteReader reader{packet};
    auto first = reader.number(1);
    PacketHeader header{PacketType(first & 0x0f), (first & spurt_flag) != 0};
    if ((first & 0xe0) || header.type > PacketType::introduce) return {};
    header.client_id = std::uint16_t(reader.number(2));
    header.id = reader.number(6);
    return header;
}

Result<std::string> voice_payload(const VoicePacket& voice) {
    std::string bytes;
    bytes.reserve(3 + voice.payload.size());
    put_number(bytes, voice.sequence, 2);
    put_number(bytes, std::uint64_t(voice.codec), 1);
    if (voice.whisper) {
        auto& [channels, clients] = voice.targets;
        if (channels.size() > 255 || clients.size() > 255) return fail("Zu viele Flüsterziele");
        put_number(bytes, channels.size(), 1);
        put_number(bytes, clients.size(), 1);
        for (auto id : channels) put_number(bytes, id, 8);
        for (auto id : clients) put_number(bytes, id, 2);
    }
    bytes += voice.payload;
    if (bytes.size() > max_payload_size)
        return fail(voice.whisper ? "Zu viele Flüsterziele" : "Das Sprachpaket ist zu groß");
    return bytes;
}

std::optional<VoicePacket> read_voice(const PacketHeader& header, std::string_view payload) {
    ByteReader reader{payload};
    VoicePacket voice;
    voice.client_id = header.client_id;
    voice.starts_spurt = header.starts_spurt;
    voice.sequence = std::uint16_t(reader.number(2));
    voice.codec = Codec(reader.number(1));
    if (voice.codec != Codec::opus_voice && voice.codec != Codec::opus_music) return {};
    voice.whisper = header.type == PacketType::whisper;
    if (voice.whisper) {
        auto channels = reader.number(1), clients = reader.number(1);
        while (reader.ok && channels-- > 0) voice.targets.channel_ids.push_back(reader.number(8));
        while (reader.ok && clients-- > 0)
            voice.targets.client_ids.push_back(std::uint16_t(reader.number(2)));
    }
    if (!reader.ok) return {};
    voice.payload = reader.rest;
    return voice;
}

Sealer::Sealer(std::string_view key)
    : cipher(make_cipher(key, Botan::ENCRYPTION)), buffer(std::make_unique<Buffer>()) {}
Sealer::Sealer(Sealer&&) noexcept = default;
Sealer& Sealer::operator=(Sealer&&) noexcept = default;
Sealer::~Sealer() = default;

std::string Sealer::seal(PacketHeader header, std::string_view payload) {
    header.id = next_id++;
    std::string packet;
    packet.reserve(header_size + payload.size() + tag_size);
    put_header(packet, header);
    // The header is the nonce. It never repeats, and the authentication tag also protects it.
    cipher->start(raw(packet), packet.size());
    auto& bytes = buffer->bytes;
    bytes.assign(raw(payload), raw(payload) + payload.size());
    cipher->finish(bytes);
    packet.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return packet;
}

Opener::Opener(std::string_view key)
    : cipher(make_cipher(key, Botan::DECRYPTION)), buffer(std::make_unique<Buffer>()) {}
Opener::Opener(Opener&&) noexcept = default;
Opener& Opener::operator=(Opener&&) noexcept = default;
Opener::~Opener() = default;

bool Opener::is_new(std::uint64_t id) const {
    if (!opened || id > highest_id) return true;
    return highest_id - id < window && !(seen[id % window / 64] >> (id % 64) & 1);
}

void Opener::remember(std::uint64_t id) {
    if (id > highest_id) {
        // `seen` has one bit for each of the last packet ids. It is a ring: each new id uses the bit of an
        // old id. So first clear the bits for the new ids. The old ids are no longer needed, because packets
        // that are so old are not accepted anyway.
        auto first = std::max(highest_id + 1, id < window ? 0 : id - window + 1);
        for (auto i = first; i < id; ++i) seen[i % window / 64] &= ~(std::uint64_t(1) << (i % 64));
        highest_id = id;
    }
    seen[id % window / 64] |= std::uint64_t(1) << (id % 64);
    ++opened;
}

std::optional<Opener::Packet> Opener::open(std::string_view packet) {
    auto header = read_header(packet);
    if (!header || packet.size() < header_size + tag_size || !is_new(header->id)) return {};
    auto& bytes = buffer->bytes;
    bytes.assign(raw(packet) + header_size, raw(packet) + packet.size());
    try {
        cipher->start(raw(packet), header_size);
        cipher->finish(bytes);
    } catch (const Botan::Exception&) {
        cipher->reset();
        return {};
    }
    remember(header->id);
    return Packet{*header, {reinterpret_cast<const char*>(bytes.data()), bytes.size()}};
}

}  // namespace kq
