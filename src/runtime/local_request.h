#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace kq {

// A request to our web server, from a program or a page on this computer.
struct LocalRequest {
    std::string method;  // in capitals
    std::string target;  // path and query, not decoded: "/page?name=a%20b"
    // names in lower case; if a name occurs twice, the last value is used
    std::map<std::string, std::string> headers;
    std::string body;

    std::string header(std::string_view name) const;  // "" = none
    std::string path() const;                         // `target` without the query
    bool wants_web_socket() const;
};

// Builds a request from the pieces that arrive on a connection.
class LocalRequestReader {
  public:
    explicit LocalRequestReader(std::uint64_t largest_body) : largest_body(largest_body) {}

    // Adds bytes. Returns the HTTP status with which the request must be refused; 0 = no error so far. After
    // an error or a complete request, further bytes are ignored.
    int take(std::string_view bytes);

    bool has_head() const { return !request.method.empty(); }
    bool is_complete() const { return has_head() && request.body.size() == body_size; }

    LocalRequest request;
    std::string rest;  // bytes after the end of the request

  private:
    int read_head(std::string_view head);

    std::uint64_t largest_body;
    std::uint64_t body_size = 0;
    std::string buffer;  // the beginning of the request, until its head is complete
};

// Returns the bytes of an answer. The headers for length and connection are always added. Headers with
// invalid names, and line breaks in values, are removed.
std::string local_answer_bytes(int status, const std::map<std::string, std::string>& headers,
                               std::string_view body);

}  // namespace kq
