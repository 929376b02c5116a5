#pragma once

#include <string>
#include <string_view>

namespace kq {

// What a server keeps in place of a password: "" for blanks and the placeholder texts "Serverpasswort" and
// "optional", else Base64 of the SHA-1 of the trimmed text. Whoever has it can work out the password, so it
// is for the server that the password was made for, and for nobody else.
std::string hash_password(std::string_view password);

// At the login the client does not say what he knows, he proves it: to a stranger who answers in the server's
// place the proof is worth nothing, on this wire or another.

// Takes a fortieth of a second on purpose, so that nobody tries many passwords: run it on the pool.
// `server_key` is the server's lasting public key. "" for an empty hash.
std::string password_key(std::string_view hash, std::string_view server_key);
// `transcript` is that of the wire. "" for an empty key, which means: no password.
std::string password_proof(std::string_view key, std::string_view transcript);

}  // namespace kq
