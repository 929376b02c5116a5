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

Result<Identity> make_identity();                       // a new key, level 8
Result<std::string> public_key_text(const Identity& identity);
Result<std::string> unique_id(const Identity& identity);  // Base64, the same on every server
int security_level(const Identity& identity);            // 0 when the key cannot be read

// Searches on for an offset that reaches the level. Takes long for high levels: run it on the pool.
Result<Identity> raise_security_level(Identity identity, int level, std::stop_token stop);

// The Harrowin 3 export form, "<offset>V<obfuscated key>", and plain key texts.
Result<std::string> export_identity(const Identity& identity);
Result<Identity> import_identity(std::string_view text);

// What goes to a server in place of a password: "" for blanks and the placeholder texts "Serverpasswort"
// and "optional", else Base64 of the SHA-1 of the trimmed text.
std::string hash_password(std::string_view password);

}  // namespace kq
