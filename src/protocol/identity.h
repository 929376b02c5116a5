#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kq {

// Who the user is on every server: a P-256 key, and a number that was hard to find (the key offset), which
// gives the identity its security level.
struct Identity {
    std::string private_key;  // text form; secret
    std::uint64_t key_offset = 0;

    bool operator==(const Identity&) const = default;
};

Identity make_identity();                                 // a new key, level 8
Result<std::string> unique_id(const Identity& identity);  // 28 characters of Base64, the same on every server
int security_level(const Identity& identity);             // 0 when the key cannot be read

// Searches for a key offset that reaches the level. Each level takes twice as long as the one before, about a
// minute for 28, so run it on the thread pool. Refuses levels above 28, which would take hours.
constexpr int highest_security_level = 28;
Result<Identity> raise_security_level(Identity identity, int level, std::stop_token stop);

// The text that moves an identity to another computer: "<offset>V<key>". Import also takes a key alone, in
// the form of `PrivateKey::text` or as PKCS #8. An identity with the key offset 0 cannot be exported.
Result<std::string> export_identity(const Identity& identity);
Result<Identity> import_identity(std::string_view text);

// The unique id and the security level of other people, of whom only the public key is known.
std::string unique_id_of(std::string_view public_key);
int security_level_of(std::string_view public_key, std::uint64_t key_offset);

}  // namespace kq
