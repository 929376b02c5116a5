#pragma once

#include <string>

#include "base/json.h"
#include "runtime/http.h"

namespace kq {

// Answers are read on the thread that carries the voice: with ten times as much it would be silent for
// seconds.
constexpr std::size_t longest_json_answer = 2 << 20;

// What a service of the maker answers to one GET, within 12 seconds. Anything but a status from 200 to 299
// with one JSON text is an error.
Task<Json> http_get_text(const Http& http, std::string url);

// "HTTP 404 Not Found (https://example.org/)"
std::string http_refusal(int status, std::string_view url);

}  // namespace kq
