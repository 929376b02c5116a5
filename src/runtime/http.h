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
    seconds silence_timeout{30};  // without any data from the other side
    std::size_t body_limit = 16 << 20;
    // A longer body is cut off there, and one that breaks off is taken as far as it came.
    bool beginning_will_do = false;
    int redirects = 0;       // followed at most; https stays https
    bool only_head = false;  // what there is to say about it, and no body

    // Asked for every address before a connection is made to it: "192.0.2.1", "2001:db8::1". No proxy is used
    // then. Runs on another thread.
    std::function<bool(const std::string& address)> may_connect;
    // Takes the body of a successful answer piece by piece; `total` is its announced length, 0 = unknown.
    // The answer has no body then, and no limit. false ends the transfer with an error. Runs on a thread of
    // this transfer's own, so it may write to a disk.
    std::function<bool(std::string_view piece, std::uint64_t total)> receive;
};

struct HttpAnswer {
    int status = 0;
    std::string url;      // the one that answered, after redirects
    HttpHeaders headers;  // of the last answer; names in lower case
    std::string body;

    bool operator==(const HttpAnswer&) const = default;
    std::string header(std::string_view name) const;  // the first of that name in lower case; "" = none
};

// The error of a request that took too long. All others carry the words of the transfer library, which never
// hold the path or the query of the address.
inline const Error http_timeout = make_error("failure.timeout");

// How a feature reaches the web: any status is an answer, an error means that there was none. Features take
// it as an argument; the program passes std::ref(client), tests a function of their own.
using Http = std::function<Task<HttpAnswer>(HttpRequest)>;

// Carries any number of transfers at once on a thread of its own, and each that has a receiver on another.
// Its end cancels those that are under way.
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
