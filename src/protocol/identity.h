#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/result.h"

namespace kq {

// Every server recognises the user by this identity: a P-256 key and the key offset. The offset is a number
// that takes long to find, and determines the identity's security level.
struct Identity {
    std::string private_key;  // as text; secret
    std::uint64_t key_offset = 0;

    bool operator==(const Identity&) const = default;
};

Identity make_identity();                                 // with a new key and level 8
Result<std::string> unique_id(const Identity& identity);  // 28 characters of Base64, the same on every server
int security_level(const Identity& identity);             // 0 = the key is invalid

// Searches for a key offset for this level. Each level takes twice as long as the previous one, and level 28
// takes about a minute, so run this on the thread pool. Levels above 28 are refused, because they would take
// hours.
constexpr int highest_security_level = 28;
Result<Identity> raise_security_level(Identity identity, int level, std::stop_token stop);

// The user can copy an identity to another computer as a text: "<offset>V<key>". `export_identity` returns
// this text, and fails if the key offset is 0. `import_identity` also accepts a key without an offset, as
// `PrivateKey::text` or in PKCS #8 format.
Result<std::string> export_identity(const Identity& identity);
Result<Identity> import_identity(std::string_view text);

// Returns the unique id and the security level of another person, of whom only the public key is known.
std::string unique_id_of(std::string_view public_key);
int security_level_of(std::string_view public_key, std::uint64_t key_offset);

}  // namespace kq
