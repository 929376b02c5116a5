#include "base/lenient_number.h"

#include <charconv>

#include "base/text.h"

namespace kq {

std::optional<double> parse_number(std::string_view text) {
    text = trim(text);
    if (text.starts_with('+')) text.remove_prefix(text.starts_with("+-") ? text.size() : 1);
    double number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return number;
}

std::optional<double> lenient_number_at(const Json& object, std::string_view key) {
    if (auto number = number_at(object, key)) return number;
    return parse_number(text_at(object, key));
}

}  // namespace kq
