#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace kq {

// An object keeps its keys sorted by their bytes. Integers and floating-point numbers have different types.
using Json = nlohmann::json;

// Parses a JSON text. Fails if it is not JSON or has more than 128 nested levels.
Result<Json> parse_json(std::string_view text);

// Converts a JSON value to text: compact, or indented by two spaces for each level. Invalid UTF-8 becomes
// U+FFFD.
std::string json_text(const Json& value, bool indented = false);

// Converts a message for the user to JSON for pages: a text, or an object with `key` and `values`. Each value
// is also a text or such an object.
Json words_json(const Words& words);

// Tolerant functions to read JSON from pages and files. If a member has the wrong type, or `object` is not an
// object, the member counts as missing.
const Json* member(const Json& object, std::string_view key);  // nullptr = missing or null
std::string text_at(const Json& object, std::string_view key);
std::string trimmed_text_at(const Json& object, std::string_view key);  // without spaces at both ends
std::optional<std::string> optional_text_at(const Json& object, std::string_view key);
std::optional<std::int64_t> integer_at(const Json& object, std::string_view key);
// Like `integer_at`, but also accepts other values: fractions are rounded towards 0, numbers that are too
// large become the nearest possible value, and a text may contain a whole number.
std::optional<std::int64_t> lenient_integer_at(const Json& object, std::string_view key);
std::optional<double> number_at(const Json& object, std::string_view key);
bool flag_at(const Json& object, std::string_view key, bool fallback = false);
std::vector<std::int64_t> integers_at(const Json& object,
                                      std::string_view key);  // the non-negative integers of a list, in order
std::vector<std::string> texts_at(const Json& object, std::string_view key);  // the texts of a list, in order

// Returns the value itself if it is a text, or else its member `key`, or else "".
std::string text_or_member(const Json& value, std::string_view key);

}  // namespace kq
