/*
 * Translates between HTTP and the JSON that a plugin's page understands: a request becomes a JSON
 * object, and the page's reply becomes an answer. Bodies travel as Base64 in both directions,
 * because JSON strings cannot hold arbitrary bytes. Two helpers stand beside this: one judges by
 * the host header whether a request is meant for this computer, the other finds a content type by
 * file ending. Nothing here changes shared state.
 */
#include "features/plugins/web_exchange.h"

#include "base/text.h"
#include "features/plugins/files.h"

namespace kq {
namespace {

// A string is taken without quotes; other values become their JSON text, so the number 42 gives
// "42".
std::string plain_text(const Json& value) {
    return value.is_string() ? value.get<std::string>() : json_text(value);
}

std::string header_text(const Json& value) {
    if (!value.is_array()) return plain_text(value);
    std::string list;
    for (auto& item : value) list.append(list.empty() ? "" : ", ").append(plain_text(item));
    return list;
}

}  // namespace

bool is_for_this_computer(const LocalRequest& request) {
    auto given = request.headers.find("host");
    if (given == request.headers.end()) return true;
    std::string_view host = given->second;
    // Cuts off the port: "localhost:8080" becomes "localhost". Without a colon, `rfind` gives
    // `npos` and the whole name stays. For "[::1]:8080" the loops below then strip the brackets.
    host = host.substr(0, host.rfind(':'));
    while (host.starts_with('[') || host.starts_with(']')) host.remove_prefix(1);
    while (host.ends_with('[') || host.ends_with(']')) host.remove_suffix(1);
    // The whole name must match, so "localhost.example.com" is refused.
    return host == "127.0.0.1" || host == "localhost" || host == "::1";
}

Json exchange_for_page(std::uint16_t port, const LocalRequest& request) {
    return {{"port", port},
            {"method", request.method},
            {"url", request.target},
            {"headers", request.headers},
            {"body", base64(request.body)}};
}

LocalAnswer answer_from_page(const Json& reply) {
    LocalAnswer answer;
    // A missing status, or one outside 100 to 999, leaves the default of `LocalAnswer`.
    if (auto status = integer_at(reply, "status"); status && *status >= 100 && *status <= 999)
        answer.status = int(*status);
    if (auto headers = member(reply, "headers"); headers && headers->is_object())
        for (auto& [name, value] : headers->items()) answer.headers[ascii_lower(name)] = header_text(value);
    // A body that is not strict Base64 becomes empty, while status and headers stay.
    answer.body = from_strict_base64(text_at(reply, "body")).value_or("");
    return answer;
}

std::string content_type(std::string_view file) {
    static const std::map<std::string_view, const char*> types{
        {"js", "text/javascript; charset=utf-8"},
        {"mjs", "text/javascript; charset=utf-8"},
        {"cjs", "text/javascript; charset=utf-8"},
        {"json", "application/json; charset=utf-8"},
        {"map", "application/json; charset=utf-8"},
        {"html", "text/html; charset=utf-8"},
        {"htm", "text/html; charset=utf-8"},
        {"css", "text/css; charset=utf-8"},
        {"txt", "text/plain; charset=utf-8"},
        {"png", "image/png"},
        {"jpg", "image/jpeg"},
        {"jpeg", "image/jpeg"},
        {"gif", "image/gif"},
        {"webp", "image/webp"},
        {"svg", "image/svg+xml"},
        {"ico", "image/x-icon"},
        {"wav", "audio/wav"},
        {"mp3", "audio/mpeg"},
        {"ogg", "audio/ogg"},
        {"ttf", "font/ttf"},
        {"woff", "font/woff"},
        {"woff2", "font/woff2"},
        {"wasm", "application/wasm"},
    };
    auto dot = file.rfind('.');
    // Without the test for `npos`, `dot + 1` would wrap to 0 and a file named just "js" would
    // count as a script. "app.min.JS" is looked up as "js".
    auto found = dot == file.npos ? types.end() : types.find(ascii_lower(file.substr(dot + 1)));
    return found == types.end() ? "application/octet-stream" : found->second;
}

}  // namespace kq
