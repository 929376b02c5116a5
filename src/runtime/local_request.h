#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace kq {

// A request that a program or a page on this computer makes to our web server.
struct LocalRequest {
    std::string method;                          // in capitals
    std::string target;                          // path and query, not decoded: "/page?name=a%20b"
    std::map<std::string, std::string> headers;  // names in lower case; the last of equal names counts
    std::string body;

    std::string header(std::string_view name) const;  // "" = none
    std::string path() const;                         // the target without its query
    bool wants_web_socket() const;
};

// Puts a request together from the pieces that arrive on a connection.
class LocalRequestReader {
  public:
    explicit LocalRequestReader(std::uint64_t largest_body) : largest_body(largest_body) {}

    // Gives the status that refuses the request, 0 = so far all is well. After a refusal, or once the request
    // is complete, no further bytes are taken.
    int take(std::string_view bytes);

    bool has_head() const { return !request.method.empty(); }
    bool is_complete() const { return has_head() && request.body.size() == body_size; }

    LocalRequest request;
    std::string rest;  // bytes that came behind the request

  private:
    int read_head(std::string_view head);

    std::uint64_t largest_body;
    std::uint64_t body_size = 0;
    std::string buffer;  // the request's head until all of it is there
};

// The bytes of an answer. The headers about length and connection are always set here. Header names that are
// not valid and line breaks in values are left out.
std::string local_answer_bytes(int status, const std::map<std::string, std::string>& headers,
                               std::string_view body);

}  // namespace kq
