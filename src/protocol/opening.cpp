#include "protocol/opening.h"

#include <botan/kdf.h>
#include <botan/system_rng.h>

#include "protocol/bytes.h"

namespace kq {

std::string opening_packet(PacketType type) {
    std::string packet;
    put_header(packet, {type});
    return packet;
}

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    Botan::system_rng().randomize(raw(bytes), bytes.size());
    return bytes;
}

SessionKeys session_keys(std::string_view fresh_secret, std::string_view identity_secret,
                         std::string_view transcript) {
    static const std::string label = "talvori session keys";
    auto secret = std::string(fresh_secret).append(identity_secret);
    auto keys = Botan::KDF::create_or_throw("HKDF(SHA-256)")
                    ->derive_key(32, raw(secret), secret.size(), raw(transcript), transcript.size(),
                                 raw(label), label.size());
    return {std::string(keys.begin(), keys.begin() + 16), std::string(keys.begin() + 16, keys.end())};
}

}  // namespace kq
