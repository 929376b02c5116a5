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

// A member of a payload as a parameter: texts are trimmed, true and false are "1" and "0", whole numbers have
// no fraction; everything else is "".
std::string parameter_text(const Json& payload, std::string_view key);

// Return a flag of the payload as a parameter. `parameter_if_true` returns "1" or "", and an empty parameter
// is left out. `parameter_as_flag` returns "1" or "0".
std::string parameter_if_true(const Json& payload, std::string_view key);
std::string parameter_as_flag(const Json& payload, std::string_view key);

}  // namespace kq
