#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "protocol/key.h"
#include "protocol/opening.h"
#include "protocol/wire.h"

namespace kq {

// The server's side of the opening: it gets all datagrams that belong to no wire. It stores nothing about
// clients until they have shown that they receive packets at their address, and have solved a puzzle.
class WireServer {
  public:
    explicit WireServer(PrivateKey key);  // the server's lasting key, by which clients recognise it

    struct Answer {
        std::string datagram;      // to send back to the address, unless empty
        std::optional<Wire> wire;  // a new wire; its output has "Opened"
    };
    // `address` is any text that tells senders apart.
    Answer receive(std::string_view address, std::string_view datagram, WireTime now);

    int puzzle_level = 12;  // about 4,000 attempts, a millisecond for the client

  private:
    // A client that has solved its puzzle. Kept until its cookie is too old to be used again.
    struct Guest {
        std::string accept;
        PrivateKey fresh;
        std::optional<Handshake> handshake;  // none once the client has introduced itself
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
    std::map<std::pair<std::string, std::string>, Guest> guests;  // by address and opening packet
    WireTime next_sweep;
};

}  // namespace kq
