#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/runtime.h"

namespace kq {

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpRequest {
    std::string url;  // http or https
    HttpHeaders headers;
    std::optional<std::string> body;  // if set, it is sent with POST; otherwise the request is a GET

    milliseconds timeout{0};  // for the whole request and answer; 0 = no limit
    milliseconds connect_timeout{30'000};
    seconds silence_timeout{30};  // how long the other side may be silent
    std::size_t body_limit = 16 << 20;
    // If true, an incomplete body is no error: the body may be longer than `body_limit`, or the connection
    // may end too early. The answer then contains the first part of the body.
    bool accepts_partial_body = false;
    int redirects = 0;       // how many redirects are followed; https never becomes http
    bool only_head = false;  // requests only the status and the headers

    // Decides whether the program may connect to an IP address ("192.0.2.1", "2001:db8::1"). Called on
    // another thread before each connection. A request with this function never uses a proxy.
    std::function<bool(const std::string& address)> may_connect;
    // If set, this function receives the body of a successful answer piece by piece, and the answer's `body`
    // stays empty. `total` is the length of the whole body according to the server; 0 = unknown. `body_limit`
    // does not apply.
    // The function can return false to cancel the transfer with an error. It may write to a disk, because the
    // transfer has its own thread.
    std::function<bool(std::string_view piece, std::uint64_t total)> receive;
};

struct HttpAnswer {
    int status = 0;
    std::string url;      // the URL that has answered, after redirects
    HttpHeaders headers;  // of the last answer after redirects; names are in lower case
    std::string body;

    bool operator==(const HttpAnswer&) const = default;
    // Returns the first header with this name, or "" if there is none. `name` must be in lower case.
    std::string header(std::string_view name) const;
};

// The error of a request that has taken too long. All other errors have the text of the transfer library,
// which never contains the URL's path or query.
inline const Error http_timeout = make_error("failure.timeout");

// The function with which features send web requests. An answer with any HTTP status is a success, and only a
// missing answer is an error. Features get this function as an argument: the program passes
// `std::ref(client)`, and tests pass their own function.
using Http = std::function<Task<HttpAnswer>(HttpRequest)>;

// Runs any number of transfers at once in its own thread. Each transfer with a `receive` function gets a
// separate thread. The destructor cancels all transfers.
class HttpClient {
  public:
    explicit HttpClient(Runtime& runtime);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;

    Task<HttpAnswer> operator()(HttpRequest request);

  private:
    struct State;
    std::unique_ptr<State> state;
};

}  // namespace kq
