#pragma once

#include "base/json.h"
#include "runtime/http.h"

namespace kq {

// The maker's services that hear who the user is: his password, or the key of his login.

struct ServiceAnswer {
    int status = 0;
    Json body;
    std::string status_text() const { return " (" + std::to_string(status) + ")"; }  // for the user
};

enum class EmptyAnswer { fails, is_empty_object };

// Asks by a way that nobody can read, and nobody but the service itself. `name` is how the user knows it.
Task<ServiceAnswer> ask_service(Http http, HttpRequest question, Words name,
                                EmptyAnswer empty = EmptyAnswer::fails);

// A question in the name of whoever has this key.
Result<HttpRequest> question_with_key(std::string url, const std::string& key, const Json& body);

// Why the service refuses: in its own words, unless they hold the secret that it was asked with.
std::unexpected<Error> refused(const Json& answer, const std::string& secret, Error otherwise);
std::string without_secret(std::string text, const std::string& secret);

}  // namespace kq
