#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "protocol/key.h"
#include "protocol/opening.h"
#include "protocol/wire.h"

namespace kq {

// The server's side of the handshake. It gets all datagrams that belong to no existing connection. Before it
// stores anything about a client, the client must prove that it receives packets at its address, and solve a
// puzzle. So attackers cannot fill the memory.
class WireServer {
  public:
    explicit WireServer(PrivateKey key);  // the server's permanent key, by which clients recognise it

    struct Answer {
        std::string datagram;      // if not empty, send this back to the address
        std::optional<Wire> wire;  // a new connection, whose output contains "Opened"
    };
    // Handles a datagram. `address` identifies its sender. It can be any text that is different for each
    // sender.
    Answer receive(std::string_view address, std::string_view datagram, WireTime now);

    int puzzle_level = 12;  // about 4,000 attempts, which take the client a millisecond

  private:
    // A client that has solved its puzzle. It is stored until its cookie expires.
    struct Guest {
        std::string accept;
        PrivateKey fresh;
        std::optional<Handshake> handshake;  // nullopt after the client has proved its identity
        WireTime forget_at;
    };

    std::string cookie(std::string_view address, std::string_view nonce, int level, std::uint64_t time) const;
    std::uint64_t time_since_start(WireTime now);
    std::string invite(std::string_view address, std::string_view datagram, WireTime now);
    std::string accept(std::string_view address, std::string_view datagram, WireTime now);
    std::optional<Wire> meet(std::string_view address, std::string_view datagram, WireTime now);

    PrivateKey key;
    std::string secret;
    std::optional<WireTime> start;
    std::map<std::pair<std::string, std::string>, Guest> guests;  // by address and first packet
    WireTime next_sweep;
};

}  // namespace kq
