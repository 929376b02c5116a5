#pragma once

#include <string>
#include <string_view>

namespace kq {

// What a server stores instead of a password: "" for blanks and the placeholder texts "Serverpasswort" and
// "optional", else Base64 of the SHA-1 of the trimmed text. The password can be worked out from it, so send
// it only to the server that the password is for.
std::string hash_password(std::string_view password);

// At login the client does not send the hash, but proves that it knows it. An impostor who answers in the
// server's place can do nothing with that proof, on this wire or another.

// Takes a fortieth of a second on purpose, so that nobody can try many passwords: run it on the thread pool.
// `server_key` is the server's lasting public key. Returns "" for an empty hash.
std::string password_key(std::string_view hash, std::string_view server_key);
// `transcript` is that of the wire. Returns "" for an empty key, which means: no password.
std::string password_proof(std::string_view key, std::string_view transcript);

}  // namespace kq
