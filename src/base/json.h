#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace kq {

// Objects keep their keys in byte order; integers and floating-point numbers stay apart.
using Json = nlohmann::json;

// Reads one JSON text. Nesting deeper than 128 levels is an error, like anything that is not JSON.
Result<Json> parse_json(std::string_view text);

// Compact text, or with two spaces per level. Bytes that are no UTF-8 become U+FFFD.
std::string json_text(const Json& value, bool indented = false);

// How pages get `Words`: as a text, or as an object with `key` and `values`. Each value is again a text or
// such an object.
Json words_json(const Words& words);

// Lenient readers for JSON from pages and files. A member counts as absent if it is missing or has another
// type, or if `object` is no object at all.
const Json* member(const Json& object, std::string_view key);  // nullptr when absent or null
std::string text_at(const Json& object, std::string_view key);
std::string trimmed_text_at(const Json& object, std::string_view key);  // without white space on both ends
std::optional<std::string> optional_text_at(const Json& object, std::string_view key);
std::optional<std::int64_t> integer_at(const Json& object, std::string_view key);
// Also accepts fractions, which are cut off, numbers out of range, which become the nearest possible value,
// and texts that hold a whole number.
std::optional<std::int64_t> lenient_integer_at(const Json& object, std::string_view key);
std::optional<double> number_at(const Json& object, std::string_view key);
bool flag_at(const Json& object, std::string_view key, bool fallback = false);
std::vector<std::int64_t> integers_at(const Json& object,
                                      std::string_view key);  // the non-negative integers of a list, in order
std::vector<std::string> texts_at(const Json& object, std::string_view key);  // the texts of a list, in order

// The value itself when it is a text, else its member `key`, else "".
std::string text_or_member(const Json& value, std::string_view key);

}  // namespace kq
