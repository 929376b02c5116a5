#pragma once

#include "base/json.h"
#include "runtime/http.h"

namespace kq {

// Requests to the maker's services, which learn who the user is: they receive the user's password or login
// key.

struct ServiceAnswer {
    int status = 0;
    Json body;
    std::string status_text() const { return " (" + std::to_string(status) + ")"; }  // for messages to users
};

enum class EmptyAnswer { fails, is_empty_object };

// Sends a request that has a secret in it. Fails if others could read the request on the way. Follows no
// redirects, so that only the service itself gets the secret. `name` is the service's name in messages to the
// user.
Task<ServiceAnswer> ask_service(Http http, HttpRequest question, Words name,
                                EmptyAnswer empty = EmptyAnswer::fails);

// A request for the account with this login key.
Result<HttpRequest> question_with_key(std::string url, const std::string& key, const Json& body);

// The error for a refused request: the service's own reason. If there is none, or if it contains the secret
// that was sent, the error is `otherwise`.
std::unexpected<Error> refused(const Json& answer, const std::string& secret, Error otherwise);
std::string without_secret(std::string text, const std::string& secret);

}  // namespace kq
