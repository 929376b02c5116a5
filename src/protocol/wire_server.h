#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "protocol/key.h"
#include "protocol/opening.h"
#include "protocol/wire.h"

namespace kq {

// The server's side of the opening. Datagrams that belong to no wire go here. It keeps nothing about anybody
// who has not shown that he receives at his address and has solved a puzzle.
class WireServer {
  public:
    explicit WireServer(PrivateKey key);  // lasting: by it clients know the server again

    struct Answer {
        std::string datagram;      // to send back to the address, unless empty
        std::optional<Wire> wire;  // a new wire; its output has "Opened"
    };
    // `address` is any text that tells senders apart.
    Answer receive(std::string_view address, std::string_view datagram, WireTime now);

    int puzzle_level = 12;  // about 4,000 attempts, a millisecond for the client

  private:
    // Somebody who has solved his puzzle. Kept until his cookie is too old to be used again.
    struct Guest {
        std::string accept;
        PrivateKey fresh;
        std::optional<Handshake> handshake;  // none once he has introduced himself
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
