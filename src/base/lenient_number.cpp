#include "base/lenient_number.h"

#include <charconv>

#include "base/text.h"

namespace kq {

std::optional<double> lenient_number_at(const Json& object, std::string_view key) {
    if (auto number = number_at(object, key)) return number;
    auto text = trimmed_text_at(object, key);
    double number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return number;
}

}  // namespace kq
