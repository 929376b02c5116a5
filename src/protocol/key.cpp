/*
 * Wraps Botan's P-256 keys behind plain strings. Both `generate` and `from_text` build the key
 * with `make_key`. It is constant afterwards, so copies of a `PrivateKey` can share one object.
 * Where outside data is read, exceptions from Botan become errors.
 */
#include "protocol/key.h"

#include <botan/data_src.h>
#include <botan/ecdh.h>
#include <botan/pkcs8.h>
#include <botan/pubkey.h>
#include <botan/system_rng.h>

#include "base/text.h"
#include "protocol/bytes.h"

namespace kq {
namespace {

// The longest text that is read as a key. The text may contain a key of another kind, with numbers of any
// size. Without this limit, a calculation with such a key could take hours.
constexpr std::size_t longest_text = 4000;

const Botan::EC_Group& group() {
    static const Botan::EC_Group p256("secp256r1");
    return p256;
}

std::shared_ptr<const Botan::ECDH_PrivateKey> make_key(const Botan::BigInt& number) {
    return std::make_shared<Botan::ECDH_PrivateKey>(Botan::system_rng(), group(), number);
}

}  // namespace

PrivateKey PrivateKey::generate() {
    // Botan takes the number 0 as a request for a new random key.
    return PrivateKey(make_key(0));
}

Result<PrivateKey> PrivateKey::from_text(std::string_view text) try {
    text = trim(text);
    if (text.size() > longest_text) return fail("failure.keyInvalid");
    Botan::BigInt number;
    // Exactly 32 decoded bytes are the number itself, as `text` writes it. Everything else goes to
    // the PKCS #8 reader: decoded if it was Base64, otherwise unchanged, as PEM needs it.
    if (auto bytes = from_base64(text); bytes && bytes->size() == 32) {
        number = Botan::BigInt(raw(*bytes), bytes->size());
    } else {
        Botan::DataSource_Memory source(bytes ? *bytes : std::string(text));
        auto key = Botan::PKCS8::load_key(source);
        auto ec_key = dynamic_cast<Botan::EC_PrivateKey*>(key.get());
        if (!ec_key || ec_key->domain() != group()) return fail("failure.keyKind");
        number = ec_key->private_value();
    }
    // Zero must not reach `make_key`, which would return a random key instead of an error.
    if (number < 1 || number >= group().get_order()) return fail("failure.keyInvalid");
    return PrivateKey(make_key(number));
} catch (const std::exception&) {
    return fail("failure.keyInvalid");
}

std::string PrivateKey::text() const {
    std::string bytes(32, '\0');
    // Small numbers get zeros on the left. The length must stay 32, because `from_text` recognises
    // this form by it.
    key->private_value().binary_encode(raw(bytes), bytes.size());
    return base64(bytes);
}

std::string PrivateKey::public_key() const {
    auto point = key->public_value(Botan::PointGFp::COMPRESSED);
    return {point.begin(), point.end()};
}

Result<std::string> PrivateKey::agree_with(std::string_view other) const try {
    if (other.size() != public_key_size) return fail("Der öffentliche Schlüssel ist ungültig");
    // With "Raw", Botan applies no key derivation, so callers get the bare shared secret.
    // `Opening` passes it on to `session_keys`.
    Botan::PK_Key_Agreement agreement(*key, Botan::system_rng(), "Raw");
    auto shared = agreement.derive_key(32, raw(other), other.size()).bits_of();
    return std::string(shared.begin(), shared.end());
} catch (const std::exception&) {
    return fail("Der öffentliche Schlüssel ist ungültig");
}

}  // namespace kq
