/*
 * Builds the opening packets and runs the key handshake on three running values. Public bytes go
 * into `hash`, and each agreed secret replaces `chain` and `key`. Sealed texts use `key` and are
 * tied to `hash`, then enter it themselves, so every step depends on the ones before. At the end
 * the session keys are split off from `chain`.
 */
#include "protocol/opening.h"

#include <botan/aead.h>
#include <botan/hash.h>
#include <botan/kdf.h>
#include <botan/system_rng.h>

#include "protocol/bytes.h"

namespace kq {
namespace {

// This is both the output size of SHA-256 and the key size of AES-256, so `hash`, `chain` and
// `key` all have this length once set.
constexpr std::size_t secret_size = 32;

// Derives two new secrets from `secret` and `chain`. `chain` is the handshake's chaining key, which depends
// on all earlier steps.
std::pair<std::string, std::string> derive(std::string_view chain, std::string_view secret) {
    // `chain` is the salt and `secret` the key material. One run gives 64 bytes, which are cut
    // into two halves.
    auto both =
        Botan::KDF::create_or_throw("HKDF(SHA-256)")
            ->derive_key(2 * secret_size, raw(secret), secret.size(), raw(chain), chain.size(), nullptr, 0);
    return {std::string(both.begin(), both.begin() + secret_size),
            std::string(both.begin() + secret_size, both.end())};
}

}  // namespace

std::string random_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    Botan::system_rng().randomize(raw(bytes), bytes.size());
    return bytes;
}

std::string opening_packet(PacketType type, std::string_view nonce) {
    std::string packet;
    put_header(packet, {type});
    return packet.append(nonce);
}

std::string hello_packet(std::string_view nonce) {
    auto packet = opening_packet(PacketType::hello, nonce).append(protocol_version);
    // Header, nonce and version take 9 + 16 + 4 = 29 bytes, so 51 zeros follow. The puzzle that
    // answers it has 50 bytes.
    packet.resize(hello_size);
    return packet;
}

std::string puzzle_packet(std::string_view nonce, int level, std::string_view cookie) {
    auto packet = opening_packet(PacketType::puzzle, nonce);
    put_number(packet, std::uint64_t(level), 1);
    return packet.append(cookie);
}

Handshake::Handshake(std::string_view packets, std::string_view fresh_key)
    : hash("Noise_XX_P256_AESGCM_SHA256") {
    // Noise fills up a name shorter than the hash with zeros instead of hashing it: 27 characters
    // and 5 zeros here.
    hash.resize(secret_size);
    chain = hash;
    mix_public(packets);
    mix_public(fresh_key);
    mix_public({});  // the Noise framework allows data in the first message; ours contains none
}

void Handshake::mix_public(std::string_view bytes) {
    auto sha256 = Botan::HashFunction::create_or_throw("SHA-256");
    sha256->update(hash);
    sha256->update(raw(bytes), bytes.size());
    sha256->final(raw(hash));
}

void Handshake::mix_secret(std::string_view secret) {
    std::tie(chain, key) = derive(chain, secret);
    // The nonces may start again from 0 because the key is new. Before the first call `key` is
    // empty, so seal() and open() cannot be used yet.
    uses = 0;
}

std::string Handshake::nonce() {
    // GCM gets 12 bytes: four zeros and the 8-byte counter.
    std::string bytes(4, '\0');
    put_number(bytes, uses++, 8);
    return bytes;
}

std::string Handshake::seal(std::string_view text) {
    auto cipher = Botan::AEAD_Mode::create_or_throw("AES-256/GCM", Botan::ENCRYPTION);
    cipher->set_key(raw(key), key.size());
    cipher->set_associated_data(raw(hash), hash.size());
    auto number = nonce();
    cipher->start(raw(number), number.size());
    Botan::secure_vector<std::uint8_t> bytes(raw(text), raw(text) + text.size());
    cipher->finish(bytes);
    std::string sealed(bytes.begin(), bytes.end());
    // The encrypted bytes are mixed in, not the text, because open() must mix in the same bytes at
    // the other end.
    mix_public(sealed);
    return sealed;
}

std::optional<std::string> Handshake::open(std::string_view sealed) {
    auto cipher = Botan::AEAD_Mode::create_or_throw("AES-256/GCM", Botan::DECRYPTION);
    cipher->set_key(raw(key), key.size());
    cipher->set_associated_data(raw(hash), hash.size());
    // This advances the counter even if the check below fails, while `hash` stays as it was. The
    // two sides then no longer match, so give up the handshake after one nullopt.
    auto number = nonce();
    cipher->start(raw(number), number.size());
    Botan::secure_vector<std::uint8_t> bytes(raw(sealed), raw(sealed) + sealed.size());
    try {
        cipher->finish(bytes);
    } catch (const Botan::Exception&) {
        return {};
    }
    mix_public(sealed);
    return std::string(bytes.begin(), bytes.end());
}

SessionKeys Handshake::client_keys() const {
    // No new secret is added here, so the result depends on `chain` alone and repeated calls
    // return the same keys.
    auto [sending, receiving] = derive(chain, {});
    return {sending.substr(0, session_key_size), receiving.substr(0, session_key_size)};
}

}  // namespace kq
