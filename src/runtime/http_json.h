#pragma once

#include <string>

#include "base/json.h"
#include "runtime/http.h"

namespace kq {

// JSON answers are parsed on the thread that also carries the voice. An answer ten times as long would
// silence the voice for seconds.
constexpr std::size_t longest_json_answer = 2 << 20;

// Gets a JSON text from a service of the maker, within 12 seconds. It is an error if the status is not 200 to
// 299, or if the answer is no JSON.
Task<Json> http_get_text(const Http& http, std::string url);

// "HTTP 404 Not Found (https://example.org/)"
std::string http_refusal(int status, std::string_view url);

}  // namespace kq
