#include "session/properties.h"

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

std::string_view value_of(const PropertyMap& map, std::string_view key) {
    auto found = map.find(key);
    return found == map.end() ? std::string_view() : found->second;
}

template <class T>
T leading_value(const PropertyMap& map, std::string_view key, T fallback) {
    auto found = map.find(key);
    if (found == map.end()) return fallback;
    auto text = trim(found->second);
    if (text.starts_with('+')) text.remove_prefix(text.starts_with("+-") ? text.size() : 1);
    T value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc{} ? value : fallback;
}

}  // namespace

std::int64_t prop_i64(const PropertyMap& map, std::string_view key) {
    return parse_integer(value_of(map, key)).value_or(0);
}

std::int64_t prop_int(const PropertyMap& map, std::string_view key) {
    return parse_integer(trim(value_of(map, key))).value_or(0);
}

std::int32_t prop_signed(const PropertyMap& map, std::string_view key) {
    return std::int32_t(std::uint32_t(prop_int(map, key)));
}

bool prop_flag(const PropertyMap& map, std::string_view key) {
    auto text = trim(value_of(map, key));
    if (text.size() > 4) return false;
    auto word = ascii_lower(text);
    return word == "1" || word == "on" || word == "true";
}

std::string prop_text(const PropertyMap& map, std::string_view key) {
    return std::string(value_of(map, key));
}

std::int64_t integer_of(const PropertyMap& map, std::string_view key, std::int64_t fallback) {
    return leading_value(map, key, fallback);
}

double number_of(const PropertyMap& map, std::string_view key, double fallback) {
    auto value = leading_value(map, key, fallback);
    return std::isfinite(value) ? value : fallback;
}

bool is_set(const PropertyMap& map, std::string_view key) {
    auto found = map.find(key);
    if (found == map.end()) return false;
    auto word = ascii_lower(trim(found->second));
    return word == "1" || word == "true" || word == "yes";
}

Json json_number(double value) {
    if (!std::isfinite(value)) return nullptr;
    if (std::trunc(value) == value && std::abs(value) < 9e15) return std::int64_t(value);
    return value;
}

Json limit_of(const PropertyMap& map, std::string_view key) {
    auto limit = integer_of(map, key, -1);
    return limit < 0 ? Json("unlimited") : Json(limit);
}

}  // namespace kq
