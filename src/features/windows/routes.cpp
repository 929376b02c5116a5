#include "features/windows/routes.h"

#include <cmath>

#include "base/text.h"

namespace kq {
namespace {

void append_encoded(std::string& route, std::string_view text) {
    for (unsigned char c : text) {
        if (c == ' ') {
            route += '+';
        } else if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '*' ||
                   c == '-' || c == '.' || c == '_') {
            route += char(c);
        } else {
            route += '%';
            route += "0123456789ABCDEF"[c >> 4];
            route += "0123456789ABCDEF"[c & 15];
        }
    }
}

}  // namespace

std::string build_route(std::string_view page, const std::vector<RouteParameter>& parameters) {
    std::string route(page);
    char separator = '?';
    for (const RouteParameter& parameter : parameters) {
        if (parameter.value.empty()) continue;
        route += std::exchange(separator, '&');
        append_encoded(route, parameter.key);
        route += '=';
        append_encoded(route, parameter.value);
    }
    return route;
}

std::string parameter_text(const Json& payload, std::string_view key) {
    const Json* value = member(payload, key);
    if (!value) return "";
    if (value->is_string()) return std::string(trim(value->get_ref<const std::string&>()));
    if (value->is_boolean()) return value->get<bool>() ? "1" : "0";
    if (value->is_number_float()) {
        double number = value->get<double>();
        if (std::abs(number) < 9e15 && number == std::trunc(number))
            return std::to_string(std::int64_t(number));
    }
    return value->is_number() ? json_text(*value) : "";
}

std::string parameter_if_true(const Json& payload, std::string_view key) {
    return flag_at(payload, key) ? "1" : "";
}

std::string parameter_as_flag(const Json& payload, std::string_view key) {
    return flag_at(payload, key) ? "1" : "0";
}

}  // namespace kq
