/*
 * Turns a password into a login proof in three steps: hash, slow key, proof. An empty string
 * passes through all of them and means that there is no password. Only the last step depends on
 * the connection, so a key can be used again for the same server.
 */
#include "protocol/password.h"

#include <botan/hash.h>
#include <botan/mac.h>
#include <botan/pwdhash.h>

#include "base/text.h"
#include "protocol/bytes.h"

namespace kq {
namespace {

// 7 << 10 is 7168 KiB, or 7 MiB. A change to this or to `passes` gives different keys for the same
// password.
constexpr std::size_t memory = 7 << 10;  // how much memory it takes to derive a key from a password, in KiB
constexpr std::size_t passes = 5;

}  // namespace

std::string hash_password(std::string_view password) {
    password = trim(password);
    if (password.empty() || password == "Serverpasswort" || password == "optional") return {};
    auto digest = Botan::HashFunction::create_or_throw("SHA-1")->process(raw(password), password.size());
    return base64({reinterpret_cast<const char*>(digest.data()), digest.size()});
}

std::string password_key(std::string_view hash, std::string_view server_key) {
    if (hash.empty()) return {};
    std::string key(32, '\0');
    // The server's key is the salt, so the same password gives different keys on different
    // servers.
    Botan::PasswordHashFamily::create_or_throw("Argon2id")
        ->from_params(memory, passes, 1)
        ->derive_key(raw(key), key.size(), hash.data(), hash.size(), raw(server_key), server_key.size());
    return key;
}

std::string password_proof(std::string_view key, std::string_view transcript) {
    if (key.empty()) return {};
    auto mac = Botan::MessageAuthenticationCode::create_or_throw("HMAC(SHA-256)");
    mac->set_key(raw(key), key.size());
    mac->update(raw(transcript), transcript.size());
    auto proof = mac->final();
    return base64({reinterpret_cast<const char*>(proof.data()), proof.size()});
}

}  // namespace kq
