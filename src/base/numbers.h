#pragma once

#include <charconv>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>

namespace kq {

// Reads a text that is one whole decimal number: an optional "+" or "-", and then only digits. The user's
// locale does not matter.
template <std::integral T = std::int64_t>
std::optional<T> parse_integer(std::string_view text) {
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return {};
    }
    T value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc{} || end != text.data() + text.size()) return {};
    return value;
}

// Converts a floating-point number to an integer. Values that are too large or too small become the nearest
// possible one, and NaN becomes 0.
template <std::integral T>
T saturate(double value) {
    if (std::isnan(value)) return 0;
    if (value <= double(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    if (value >= double(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    return T(value);
}

// Like std::clamp, but NaN becomes `low`.
template <std::floating_point T>
T clamp_finite(T value, T low, T high) {
    return value > low ? (value < high ? value : high) : low;
}

}  // namespace kq
