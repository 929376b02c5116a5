/*
 * Converts JSON to and from text, and reads members of values whose shape is not known. The
 * readers look up a key through `member` and check the type before they call `get`, which would
 * throw on a wrong type. Integers pass through `as_integer`, so the same range applies to single
 * members and lists.
 */
#include "base/json.h"

#include <algorithm>
#include <limits>

#include "base/json_reader.h"
#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

// Unsigned numbers must be tested first, because `is_number_integer` is also true for them, and
// 2^63 would then turn negative. A fraction type gives nothing, even for 3.0.
std::optional<std::int64_t> as_integer(const Json& value) {
    if (value.is_number_unsigned()) {
        auto number = value.get<std::uint64_t>();
        if (number > std::uint64_t(std::numeric_limits<std::int64_t>::max())) return {};
        return std::int64_t(number);
    }
    if (value.is_number_integer()) return value.get<std::int64_t>();
    return {};
}

}  // namespace

Result<Json> parse_json(std::string_view text) {
    Json value;
    JsonReader reader(value);
    if (!Json::sax_parse(text, &reader)) return fail(reader.message);
    return value;
}

std::string json_text(const Json& value, bool indented) {
    // Without `replace`, `dump` would throw on invalid UTF-8. An indent of -1 selects the compact
    // form.
    return value.dump(indented ? 2 : -1, ' ', false, Json::error_handler_t::replace);
}

Json words_json(const Words& words) {
    // A message without a key is plain text, which also ends the recursion.
    if (words.key.empty()) return words.text;
    Json values = Json::object();
    for (auto& [name, value] : words.values) values[name] = words_json(value);
    return {{"key", words.key}, {"values", std::move(values)}};
}

// The result points into `object`, so it must not be used after `object` is changed or destroyed.
const Json* member(const Json& object, std::string_view key) {
    if (!object.is_object()) return nullptr;
    auto found = object.find(key);
    return found == object.end() || found->is_null() ? nullptr : &*found;
}

std::optional<std::string> optional_text_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    if (!value || !value->is_string()) return {};
    return value->get<std::string>();
}

std::string text_at(const Json& object, std::string_view key) {
    return optional_text_at(object, key).value_or("");
}

std::optional<std::int64_t> integer_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    return value ? as_integer(*value) : std::nullopt;
}

std::optional<double> number_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    if (!value || !value->is_number()) return {};
    return value->get<double>();
}

bool flag_at(const Json& object, std::string_view key, bool fallback) {
    auto value = member(object, key);
    return value && value->is_boolean() ? value->get<bool>() : fallback;
}

// Unsuitable entries are skipped, so positions can shift: [3, -1, "4", 5] gives 3 and 5.
std::vector<std::int64_t> integers_at(const Json& object, std::string_view key) {
    std::vector<std::int64_t> numbers;
    auto list = member(object, key);
    if (!list || !list->is_array()) return numbers;
    for (const Json& value : *list)
        if (auto number = as_integer(value); number && *number >= 0) numbers.push_back(*number);
    return numbers;
}

std::string text_or_member(const Json& value, std::string_view key) {
    return value.is_string() ? value.get<std::string>() : text_at(value, key);
}

std::string trimmed_text_at(const Json& object, std::string_view key) {
    return std::string(trim(text_at(object, key)));
}

std::vector<std::string> texts_at(const Json& object, std::string_view key) {
    std::vector<std::string> texts;
    if (const Json* list = member(object, key); list && list->is_array())
        for (const Json& text : *list)
            if (text.is_string()) texts.push_back(text);
    return texts;
}

std::optional<std::int64_t> lenient_integer_at(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    if (!value) return {};
    if (value->is_string()) return parse_integer(trim(value->get_ref<const std::string&>()));
    // Whole numbers are tried before the conversion to double, which is exact only up to 2^53. The
    // rest is saturated: 2.9 gives 2, and 2^63 gives the largest 64-bit integer.
    if (auto whole = integer_at(object, key)) return whole;
    return value->is_number() ? std::optional(saturate<std::int64_t>(value->get<double>())) : std::nullopt;
}

}  // namespace kq
