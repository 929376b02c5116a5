#pragma once

#include <string>
#include <string_view>

namespace kq {

// Returns the hash that a server stores for a password. For spaces and for the placeholder texts
// "Serverpasswort" and "optional" it is "". Otherwise it is the SHA-1 of the trimmed text in Base64. The
// password can be calculated from its hash, so send the hash only to the server for which the user has
// entered the password.
std::string hash_password(std::string_view password);

// The client does not send the hash to log in, but proves that it knows it. If an attacker pretends to be the
// server, that proof is useless for them, in this connection and in any other.

// Derives a key from the password's hash and the server's permanent public key. This takes 25 ms of processor
// time on purpose, so that attackers cannot try many passwords. So run it on the thread pool. Returns "" if
// the hash is empty.
std::string password_key(std::string_view hash, std::string_view server_key);
// Returns the proof that the client sends to log in. `key` is the result of `password_key`, and `transcript`
// comes from the connection's `Wire`. Returns "" if the key is empty, which means that there is no password.
std::string password_proof(std::string_view key, std::string_view transcript);

}  // namespace kq
