#pragma once

#include <optional>
#include <string>
#include <variant>

#include "base/json.h"

namespace kq {

// The forum says who somebody is in a JSON text, and signs that text to the byte.

// `keys`: public keys as PEM texts, one after the other; one of them will do.
bool is_signed_by(std::string_view keys, std::string_view data, std::string signature);

// Out of Base64 of either alphabet; "" when there is no object in it.
std::string unpack_signed_data(std::string_view packed);

// What the forum answers to whoever wants his data anew.
struct RenewedData {
    std::string data, proof;
    std::string key;  // of the login from now on; "" = as before
};
struct LoginGone {};
using Renewal = std::variant<RenewedData, LoginGone>;
Result<Renewal> read_renewal(const Json& answer, std::string_view keys);

// The first member that says anything, without blanks around it.
std::string first_text(const Json& object, std::initializer_list<std::string_view> names);

}  // namespace kq
