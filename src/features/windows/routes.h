#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace kq {

// A window's page is "index.html#" and a route: the name of the view and its parameters,
// "settings?page=sound".
struct RouteParameter {
    std::string key;
    std::string value;  // parameters with an empty value are left out
};
std::string build_route(std::string_view page, const std::vector<RouteParameter>& parameters);

// Returns a member of a request's payload as a route parameter. Texts are trimmed, true and false become "1"
// and "0", and whole numbers are written without a fraction. All other values become "".
std::string parameter_text(const Json& payload, std::string_view key);

// Both functions read a boolean from a request's payload, and return "1" if it is true. If it is false,
// `parameter_as_flag` returns "0", and `parameter_if_true` returns "", which leaves the parameter out of the
// route.
std::string parameter_if_true(const Json& payload, std::string_view key);
std::string parameter_as_flag(const Json& payload, std::string_view key);

}  // namespace kq
