#pragma once

#include <chrono>
#include <optional>
#include <string_view>

namespace kq {

// What the text of a failed connection tells about the next attempt.

// False after a kick, a wrong password, a missing right and every kind of ban, also one that expires: it is
// the user who decides to come back.
bool is_retryable_failure(std::string_view text);
// How long a ban or the flood protection keeps us out; 0 when the text speaks of neither.
std::chrono::seconds ban_reconnect_delay(std::string_view text);
// The security level that the server demands of the identity.
std::optional<int> required_security_level(std::string_view text);

}  // namespace kq
