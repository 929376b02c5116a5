/*
 * Turns the bytes of an HTTP connection into a `LocalRequest`, and a status, headers and body into
 * the bytes of an answer. `take` collects pieces in `buffer` until the blank line after the head,
 * has `read_head` parse the head, and then fills `request.body` up to `body_size`. Errors are
 * passed on as HTTP statuses, with 0 for none. `request` is set only after the whole head is
 * accepted, because a method that is not empty marks the head as read.
 */
#include "runtime/local_request.h"

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::size_t largest_head = 64 << 10;
constexpr std::string_view line_end = "\r\n", head_end = "\r\n\r\n";

std::string_view reason(int status) {
    switch (status) {
        case 101:
            return "Switching Protocols";
        case 200:
            return "OK";
        case 201:
            return "Created";
        case 204:
            return "No Content";
        case 301:
            return "Moved Permanently";
        case 302:
            return "Found";
        case 304:
            return "Not Modified";
        case 400:
            return "Bad Request";
        case 403:
            return "Forbidden";
        case 404:
            return "Not Found";
        case 405:
            return "Method Not Allowed";
        case 408:
            return "Request Timeout";
        case 411:
            return "Length Required";
        case 413:
            return "Payload Too Large";
        case 431:
            return "Request Header Fields Too Large";
        case 500:
            return "Internal Server Error";
        case 502:
            return "Bad Gateway";
        case 503:
            return "Service Unavailable";
        default:
            return "Status";
    }
}

bool is_header_name(std::string_view name) {
    constexpr std::string_view allowed =
        "!#$%&'*+-.^_`|~0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    return !name.empty() && name.find_first_not_of(allowed) == name.npos;
}

}  // namespace

std::string LocalRequest::header(std::string_view name) const {
    auto found = headers.find(std::string(name));
    return found == headers.end() ? "" : found->second;
}

std::string LocalRequest::path() const {
    // Without a "?", `find` returns npos and the whole target is the path.
    return target.substr(0, target.find('?'));
}

bool LocalRequest::wants_web_socket() const {
    return method == "GET" && ascii_lower(header("upgrade")) == "websocket";
}

int LocalRequestReader::take(std::string_view bytes) {
    if (!has_head()) {
        // The end mark can be split between two pieces, so the search starts three bytes before
        // the new ones: at 7 if 10 bytes are held.
        auto searched = buffer.size() < head_end.size() ? 0 : buffer.size() - head_end.size() + 1;
        buffer += bytes;
        auto end = buffer.find(head_end, searched);
        if (end == buffer.npos) return buffer.size() > largest_head ? 431 : 0;
        if (int status = read_head(valid_text(buffer.substr(0, end)))) return status;
        // `bytes` now points into `buffer`, so `buffer` must stay unchanged until the body and
        // `rest` are copied.
        bytes = std::string_view(buffer).substr(end + head_end.size());
    }
    // If 3 of 5 body bytes are held, a piece of 4 bytes gives 2 to the body and 2 to `rest`.
    auto missing = std::min<std::uint64_t>(bytes.size(), body_size - request.body.size());
    request.body += bytes.substr(0, missing);
    rest = bytes.substr(missing);
    if (is_complete()) buffer.clear();
    return 0;
}

// Parses into the local `read`, so a refused head leaves `request` and `body_size` unchanged.
int LocalRequestReader::read_head(std::string_view head) {
    LocalRequest read;
    auto line = head.substr(0, head.find(line_end));
    auto space = line.find(' ');
    if (space == line.npos || space == 0) return 400;
    for (char letter : line.substr(0, space))
        read.method += letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter;
    auto target = line.substr(space + 1);
    read.target = target.substr(0, target.find(' '));
    if (!read.target.starts_with('/')) return 400;

    while (line.size() < head.size()) {
        // A line shorter than `head` is followed by a line end, so this stays within `head`. The
        // last line has no line end, because `take` cut it off.
        head.remove_prefix(line.size() + line_end.size());
        line = head.substr(0, head.find(line_end));
        if (line.empty()) continue;
        auto colon = line.find(':');
        if (colon == line.npos) return 400;
        read.headers[ascii_lower(trim(line.substr(0, colon)))] = trim(line.substr(colon + 1));
    }

    // The end of a body is found only by its length, so chunked bodies are refused.
    if (ascii_lower(read.header("transfer-encoding")).contains("chunked")) return 411;
    // Without this header `body_size` stays 0, and the request is complete right after its head.
    if (auto length = read.headers.find("content-length"); length != read.headers.end()) {
        auto size = parse_integer<std::uint64_t>(length->second);
        if (!size) return 400;
        if (*size > largest_body) return 413;
        body_size = *size;
    }
    request = std::move(read);
    return 0;
}

std::string local_answer_bytes(int status, const std::map<std::string, std::string>& headers,
                               std::string_view body) {
    std::string bytes = "HTTP/1.1 " + std::to_string(status) + " ";
    bytes.append(reason(status)).append(line_end);
    for (auto& [name, value] : headers) {
        auto known = ascii_lower(name);
        // The last lines of the head set the length and close the connection, so the caller's
        // versions of these headers are skipped: they could contradict them.
        if (!is_header_name(name) || known == "connection" || known == "content-length" ||
            known == "transfer-encoding")
            continue;
        // The value of "set-cookie" can contain several cookies, one in each line. Each cookie needs a
        // separate header.
        for (auto part : known == "set-cookie" ? split(value, '\n') : std::vector<std::string_view>{value}) {
            bytes.append(name).append(": ");
            // A line break left in a value would end the header early, and the rest would be read
            // as another header.
            for (char letter : part)
                if (letter != '\r' && letter != '\n') bytes += letter;
            bytes.append(line_end);
        }
    }
    bytes += "content-length: " + std::to_string(body.size()) + "\r\nconnection: close\r\n\r\n";
    return bytes.append(body);
}

}  // namespace kq
