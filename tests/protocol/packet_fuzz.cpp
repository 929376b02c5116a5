#include "protocol/bytes.h"
#include "protocol/conversation.h"
#include "protocol/wire_server.h"

namespace {

using namespace kq;

// Opens a connection between a client and a server. They exchange up to five packets for this, and an
// attacker changes one of them.
void open_with_interference(const Identity& identity, std::string_view input) {
    static WireServer door(PrivateKey::generate());
    static WireTime now{};
    door.puzzle_level = 0;
    now += std::chrono::seconds(11);  // after this time the server has forgotten earlier connections
    auto client = *Wire::connect(identity, now);
    int changed = input.empty() ? 0 : std::uint8_t(input[0]) % 5;
    if (!input.empty()) input.remove_prefix(1);
    bool harmless = input.find_first_not_of('\0') == input.npos;
    std::optional<Wire> server;
    for (int number = 0; number < 5 && !server; number += 2) {
        auto sent = client.take_output().datagrams;
        if (sent.empty()) break;
        auto change = [&](std::string& datagram, int which) {
            if (which != changed) return;
            if (input.size() > datagram.size()) datagram.resize(input.size());
            for (std::size_t i = 0; i < input.size(); ++i) datagram[i] ^= input[i];
        };
        change(sent[0], number);
        auto answer = door.receive("client", sent[0], now);
        server = std::move(answer.wire);
        change(answer.datagram, number + 1);
        client.receive(answer.datagram, now);
    }
    if (server && !harmless) __builtin_trap();
}

}  // namespace

// Sends the input as datagrams of unknown senders, and then as packets of an attacker who knows the session's
// keys.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    std::string_view input(reinterpret_cast<const char*>(data), size);
    static const SessionKeys keys{"0123456789abcdef", "fedcba9876543210"};
    static const Identity identity = make_identity();
    static WireServer door(PrivateKey::generate());
    WireTime now{};

    auto client = *Wire::connect(identity, now);
    client.receive(input, now);
    door.receive("stranger", input, now);
    open_with_interference(identity, input);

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
