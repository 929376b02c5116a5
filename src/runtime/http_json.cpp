/*
 * Fetches JSON over HTTP and describes refused requests in readable text. `http_get_text` sends
 * the request through the `Http` function it is given, turns any status outside 200 to 299 into an
 * error with `http_refusal`, and parses the body otherwise. The phrases come from a fixed table,
 * so the error text does not depend on what the server wrote beside its status.
 */
#include "runtime/http_json.h"

#include <fmt/format.h>

#include <array>

#include "base/text.h"

namespace kq {
namespace {

// Searches the rows one after the other, which is enough for a short table used only for error
// texts. It has no rows below 300, because `http_get_text` does not report success as a refusal.
// The returned view points to a string literal, so it stays valid.
std::string_view reason_phrase(int status) {
    struct Row {
        int status;
        std::string_view phrase;
    };
    static constexpr std::array rows{Row{300, "Multiple Choices"},
                                     Row{301, "Moved Permanently"},
                                     Row{302, "Found"},
                                     Row{303, "See Other"},
                                     Row{304, "Not Modified"},
                                     Row{305, "Use Proxy"},
                                     Row{307, "Temporary Redirect"},
                                     Row{308, "Permanent Redirect"},
                                     Row{400, "Bad Request"},
                                     Row{401, "Unauthorized"},
                                     Row{402, "Payment Required"},
                                     Row{403, "Forbidden"},
                                     Row{404, "Not Found"},
                                     Row{405, "Method Not Allowed"},
                                     Row{406, "Not Acceptable"},
                                     Row{407, "Proxy Authentication Required"},
                                     Row{408, "Request Timeout"},
                                     Row{409, "Conflict"},
                                     Row{410, "Gone"},
                                     Row{411, "Length Required"},
                                     Row{412, "Precondition Failed"},
                                     Row{413, "Payload Too Large"},
                                     Row{414, "URI Too Long"},
                                     Row{415, "Unsupported Media Type"},
                                     Row{416, "Range Not Satisfiable"},
                                     Row{417, "Expectation Failed"},
                                     Row{418, "I'm a teapot"},
                                     Row{421, "Misdirected Request"},
                                     Row{422, "Unprocessable Entity"},
                                     Row{423, "Locked"},
                                     Row{424, "Failed Dependency"},
                                     Row{426, "Upgrade Required"},
                                     Row{428, "Precondition Required"},
                                     Row{429, "Too Many Requests"},
                                     Row{431, "Request Header Fields Too Large"},
                                     Row{451, "Unavailable For Legal Reasons"},
                                     Row{500, "Internal Server Error"},
                                     Row{501, "Not Implemented"},
                                     Row{502, "Bad Gateway"},
                                     Row{503, "Service Unavailable"},
                                     Row{504, "Gateway Timeout"},
                                     Row{505, "HTTP Version Not Supported"},
                                     Row{506, "Variant Also Negotiates"},
                                     Row{507, "Insufficient Storage"},
                                     Row{508, "Loop Detected"},
                                     Row{510, "Not Extended"},
                                     Row{511, "Network Authentication Required"}};
    for (const auto& row : rows)
        if (row.status == status) return row.phrase;
    // Also used for gaps in the table: 306 gives this text, as does 599.
    return "<unknown status code>";
}

}  // namespace

// For 404, the text begins with "HTTP 404 Not Found", and the URL follows in parentheses. The URL
// is not shortened, so a query in it becomes part of the error text.
std::string http_refusal(int status, std::string_view url) {
    return fmt::format("HTTP {} {} ({})", status, reason_phrase(status), url);
}

// The coroutine owns its copy of `url`, but holds `http` only by reference, so the caller must
// keep `http` alive until the task has ended.
Task<Json> http_get_text(const Http& http, std::string url) {
    // `url` is copied into the request because the error text below still needs it. Twelve seconds
    // is the limit for the whole exchange, including up to ten redirects. Partial bodies are not
    // accepted, so a body longer than `longest_json_answer` is an error and is never parsed in
    // part.
    auto answer = CO_TRY(co_await http(
        {.url = url, .timeout = seconds(12), .body_limit = longest_json_answer, .redirects = 10}));
    // The `Http` function counts any status as a success, so a refusal must be detected here.
    // Otherwise a server's error page would be parsed as the wanted document.
    if (answer.status < 200 || answer.status > 299) co_return fail(http_refusal(answer.status, url));
    co_return parse_json(valid_text(std::move(answer.body)));
}

}  // namespace kq
