#pragma once

#include <optional>
#include <string>
#include <variant>

#include "base/json.h"

namespace kq {

// The forum describes an account in a JSON text, and signs exactly the bytes of this text.

// Whether `signature` is a valid signature of `data` for at least one of the public keys. `keys` has these
// keys as PEM texts, one after the other.
bool is_signed_by(std::string_view keys, std::string_view data, std::string signature);

// Decodes Base64, in the usual alphabet or the one for URLs. "" if the result is no JSON object.
std::string unpack_signed_data(std::string_view packed);

// The forum's answer to a request for newly signed data.
struct RenewedData {
    std::string data, proof;
    std::string key;  // the new login key; "" = unchanged
};
struct LoginGone {};
using Renewal = std::variant<RenewedData, LoginGone>;
Result<Renewal> read_renewal(const Json& answer, std::string_view keys);

// Returns the first of several members that is not blank, without spaces around it.
std::string first_text(const Json& object, std::initializer_list<std::string_view> names);

}  // namespace kq
