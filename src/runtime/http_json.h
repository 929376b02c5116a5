#pragma once

#include <string>

#include "base/json.h"
#include "runtime/http.h"

namespace kq {

// The largest JSON answer that the program accepts, in bytes. JSON is parsed on the thread that also handles
// the voice: an answer of 20 MB would interrupt the voice for seconds.
constexpr std::size_t longest_json_answer = 2 << 20;

// Loads a JSON text from a web service of this program's maker, within 12 seconds. Fails if the status is not
// between 200 and 299, or if the answer is not JSON.
Task<Json> http_get_text(const Http& http, std::string url);

// Returns an error text like "HTTP 404 Not Found (https://example.org/)".
std::string http_refusal(int status, std::string_view url);

}  // namespace kq
