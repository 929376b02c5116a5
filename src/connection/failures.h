#pragma once

#include <optional>

#include "protocol/command.h"
#include "protocol/link.h"

namespace kq {

// Why a server does not let us in, as far as it matters for what comes next.
namespace failure {
constexpr std::string_view password = "password";  // of the server
constexpr std::string_view channel = "channel";    // the one to log in to is gone, full or closed
constexpr std::string_view nobody_there = "nobody-there";
constexpr std::string_view banned = "banned";
constexpr std::string_view forum_identity = "forum-identity";
constexpr std::string_view not_allowed = "not-allowed";
}  // namespace failure

Error server_error(const PropertyMap& line);  // what an "error" line says

// The kind of a refusal during the login. Its number tells it; only where we do not know the number, the
// words do. Nobody else reads them.
std::string_view login_failure(const Error& refusal);

// False when it is the user who decides to come back: after a ban, a wrong password, a missing right.
bool is_retryable(const Error& failure);
// The security level that the server demands of the identity.
std::optional<int> required_security_level(const Error& failure);

}  // namespace kq
