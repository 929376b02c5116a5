#include "protocol/bytes.h"
#include "protocol/conversation.h"
#include "protocol/link_server.h"

// Datagrams of a stranger, then packets of somebody who has the keys and means harm.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace kq;
    std::string_view input(reinterpret_cast<const char*>(data), size);
    static const SessionKeys keys{"0123456789abcdef", "fedcba9876543210"};
    static const Identity identity = make_identity();
    static LinkServer door;
    LinkTime now{};

    auto client = *Link::connect(identity, now);
    client.receive(input, now);
    door.receive("stranger", input, now);

    Conversation victim(keys, now);
    Sealer attacker(keys.receiving);
    ByteReader reader{input};
    while (reader.ok && !reader.rest.empty()) {
        auto first = reader.number(1);
        auto length = std::min<std::size_t>(reader.number(2) % max_payload_size, reader.rest.size());
        now += std::chrono::milliseconds(first >> 5);
        PacketHeader header{PacketType(first & 0x0f), (first & 0x10) != 0, std::uint16_t(length)};
        victim.receive(attacker.seal(header, reader.take(length)), now);
        if (first & 0x20) (void)victim.send_command(input, now);
        for (auto& datagram : victim.take_output().datagrams)
            if (datagram.size() > max_packet_size) __builtin_trap();
    }
    return 0;
}
