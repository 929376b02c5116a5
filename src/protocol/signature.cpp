/*
 * Checks an Ed25519 signature with Botan. A key or signature that makes Botan throw counts as not
 * signed, just like a wrong signature.
 */
#include "protocol/signature.h"

#include <botan/ed25519.h>
#include <botan/pubkey.h>

#include "protocol/bytes.h"

namespace kq {

bool has_signed(std::string_view public_key, std::string_view text, std::string_view signature) try {
    Botan::Ed25519_PublicKey key(raw(public_key), public_key.size());
    return Botan::PK_Verifier(key, "Pure")
        .verify_message(raw(text), text.size(), raw(signature), signature.size());
} catch (const std::exception&) {
    return false;
}

}  // namespace kq
