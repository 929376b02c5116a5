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
    std::optional<std::string> body;  // sent with POST; without one it is a GET

    milliseconds timeout{0};  // for the whole exchange; 0 = no limit
    milliseconds connect_timeout{30'000};
    seconds silence_timeout{30};  // how long the other side may send nothing
    std::size_t body_limit = 16 << 20;
    // The first part of the body is enough: if the body is longer than `body_limit` or breaks off, that is no
    // error.
    bool beginning_will_do = false;
    int redirects = 0;       // how many are followed; https stays https
    bool only_head = false;  // asks for status and headers, without a body

    // Called with an IP address ("192.0.2.1", "2001:db8::1") before each connection to it; false prevents the
    // connection. No proxy is used then. Runs on another thread.
    std::function<bool(const std::string& address)> may_connect;
    // Takes the body of a successful answer piece by piece; `total` is its announced length, 0 = unknown. The
    // answer's `body` stays empty then, and `body_limit` does not count. false ends the transfer with an
    // error. Runs on a thread of this transfer's own, so it may write to a disk.
    std::function<bool(std::string_view piece, std::uint64_t total)> receive;
};

struct HttpAnswer {
    int status = 0;
    std::string url;      // the address that answered, after redirects
    HttpHeaders headers;  // of the last answer, after redirects; names in lower case
    std::string body;

    bool operator==(const HttpAnswer&) const = default;
    std::string header(std::string_view name) const;  // first one with that (lower-case) name; "" = none
};

// The error of a request that took too long. All others have the text of the transfer library, which never
// holds the path or the query of the address.
inline const Error http_timeout = make_error("failure.timeout");

// The function with which features make web requests. Any HTTP status is an answer; an error means that there
// was none. Features take the function as an argument: the program passes `std::ref(client)`, tests pass one
// of their own.
using Http = std::function<Task<HttpAnswer>(HttpRequest)>;

// Carries any number of transfers at once on a thread of its own, and each transfer that has a receiver on
// another. The destructor cancels all transfers.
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
