/*
 * Creates, rates, exports and imports a user's identity. The private key is kept as text and
 * parsed whenever its public half is needed, for the unique id or for the work that the security
 * level measures. `import_identity` reads what `export_identity` writes.
 */
#include "protocol/identity.h"

#include <botan/hash.h>

#include "base/numbers.h"
#include "base/text.h"
#include "protocol/bytes.h"
#include "protocol/key.h"
#include "protocol/work.h"

namespace kq {
namespace {

std::string digest(const char* algorithm, std::string_view bytes) {
    auto hash = Botan::HashFunction::create_or_throw(algorithm);
    auto result = hash->process(raw(bytes), bytes.size());
    return {result.begin(), result.end()};
}

}  // namespace

Identity make_identity() {
    Identity identity{PrivateKey::generate().text()};
    // The result can be unwrapped without a check: the key is new, level 8 is below the limit, and
    // an empty stop token never asks to stop.
    return *raise_security_level(std::move(identity), 8, {});
}

Result<std::string> unique_id(const Identity& identity) {
    return unique_id_of(TRY(PrivateKey::from_text(identity.private_key)).public_key());
}

std::string unique_id_of(std::string_view public_key) {
    // SHA-256 gives 32 bytes. The first 20 of them become 7 groups of 4 characters, 28 in all.
    return base64(digest("SHA-256", public_key).substr(0, 20));
}

int security_level(const Identity& identity) {
    auto key = PrivateKey::from_text(identity.private_key);
    return key ? security_level_of(key->public_key(), identity.key_offset) : 0;
}

int security_level_of(std::string_view public_key, std::uint64_t key_offset) {
    return WorkMeter(public_key).level(key_offset);
}

Result<Identity> raise_security_level(Identity identity, int level, std::stop_token stop) {
    if (level > highest_security_level) return fail("failure.levelTooHigh");
    WorkMeter meter(TRY(PrivateKey::from_text(identity.private_key)).public_key());
    // The search goes on from the present offset, so an identity that already has the level keeps
    // its offset. Offset 0 is passed over even if its level is enough, because `export_identity`
    // refuses it.
    while (meter.level(identity.key_offset) < level || !identity.key_offset) {
        if (stop.stop_requested()) return fail("failure.stopped");
        ++identity.key_offset;
    }
    return identity;
}

Result<std::string> export_identity(const Identity& identity) {
    if (!identity.key_offset)
        return fail("Identität hat keinen gültigen Key-Offset und kann nicht exportiert werden");
    return std::to_string(identity.key_offset) + "V" +
           TRY(PrivateKey::from_text(identity.private_key)).text();
}

Result<Identity> import_identity(std::string_view text) {
    text = trim(text);
    if (text.empty()) return fail("failure.keyMissing");
    // An exported identity begins with a number and "V", like "2V...". But a key without an offset may begin
    // like that, too. So first try to read the whole text as a key.
    if (auto key = PrivateKey::from_text(text)) return Identity{key->text()};
    Identity identity;
    // `digits` is the length of the leading number: 0 if there is none, `npos` if the text is
    // nothing but digits. For "2Vabc" it is 1, so the offset becomes 2 and "abc" remains. If
    // `parse_integer` refuses the number, the text stays whole and fails below.
    if (auto digits = text.find_first_not_of("0123456789");
        digits && digits != text.npos && text[digits] == 'V')
        if (auto offset = parse_integer<std::uint64_t>(text.substr(0, digits))) {
            identity.key_offset = *offset;
            text.remove_prefix(digits + 1);
        }
    identity.private_key = TRY(PrivateKey::from_text(text)).text();
    return identity;
}

}  // namespace kq
