/*
 * Runs a plugin's local web servers and lets the plugin's page answer their requests. `listen`
 * opens a server and stores it in `open` under its real port. For each request, `serve` checks the
 * host, turns the request into JSON text, waits for the page's reply and turns that into an HTTP
 * answer. Both conversions go through `on_pool_if_large` with the size of the body, since Base64
 * work grows with it.
 */
#include "features/plugins/web_servers.h"

#include "base/text.h"
#include "features/plugins/files.h"
#include "features/plugins/on_pool_if_large.h"

namespace kq {
namespace {

// Holds for each `PluginWebServers` object: with 50 servers open, the next `listen` fails before
// it touches a port.
constexpr std::size_t most_servers = 50;

// A protection against DNS rebinding: a web site can give this computer a host name of its own, and its pages
// could then reach the plugin. Such requests are refused.
bool is_for_this_computer(const LocalRequest& request) {
    auto given = request.headers.find("host");
    if (given == request.headers.end()) return true;
    std::string_view host = given->second;
    host = host.substr(0, host.rfind(':'));
    while (host.starts_with('[') || host.starts_with(']')) host.remove_prefix(1);
    while (host.ends_with('[') || host.ends_with(']')) host.remove_suffix(1);
    // Compares the bare name, after port and brackets are gone: "[::1]:3000" arrives here as
    // "::1".
    return host == "127.0.0.1" || host == "localhost" || host == "::1";
}

// The port tells the page which of its servers was asked. The body is Base64 because its bytes
// need not be valid text.
std::string request_for_page(std::uint16_t port, const LocalRequest& request) {
    return json_text({{"port", port},
                      {"method", request.method},
                      {"url", request.target},
                      {"headers", request.headers},
                      {"body", base64(request.body)}});
}

std::string plain_text(const Json& value) {
    return value.is_string() ? value.get<std::string>() : json_text(value);
}

std::string header_text(const std::string& name, const Json& value) {
    if (!value.is_array()) return plain_text(value);
    // Cookies are kept apart by line breaks, because a comma can also occur inside one, as in its
    // "Expires" date. Expects `name` in lower case.
    const char* between = name == "set-cookie" ? "\n" : ", ";
    std::string list;
    for (auto& item : value) list.append(list.empty() ? "" : between).append(plain_text(item));
    return list;
}

LocalAnswer answer_from_page(const Json& reply) {
    LocalAnswer answer;
    if (auto status = integer_at(reply, "status"); status && *status >= 100 && *status <= 999)
        answer.status = int(*status);
    if (auto headers = member(reply, "headers"); headers && headers->is_object())
        for (auto& [given, value] : headers->items()) {
            // Lower case comes first, because `header_text` compares with "set-cookie". Names that
            // differ only in case share one entry, and the later value replaces the earlier.
            auto name = ascii_lower(given);
            answer.headers[name] = header_text(name, value);
        }
    answer.body = from_strict_base64(text_at(reply, "body")).value_or("");
    return answer;
}

Task<LocalAnswer> serve(Runtime& runtime, PluginWebServers::AskPage ask_page, std::uint16_t port,
                        LocalRequest request) {
    if (!is_for_this_computer(request)) co_return LocalAnswer{.status = 403, .body = "Forbidden"};
    // Must be read before `request` is moved into the lambda below.
    auto size = request.body.size();
    auto question = CO_TRY(co_await on_pool_if_large(
        runtime, size, [port, request = std::move(request)] { return request_for_page(port, request); }));
    auto reply = CO_TRY(co_await ask_page(std::move(question)));
    // This is the length of the Base64 text, about a third more than the decoded body: 300 bytes
    // count as 400.
    size = text_at(reply, "body").size();
    co_return co_await on_pool_if_large(runtime, size,
                                        [reply = std::move(reply)] { return answer_from_page(reply); });
}

}  // namespace

Result<std::uint16_t> PluginWebServers::listen(std::uint16_t wanted, AskPage ask_page) {
    if (open.size() >= most_servers) return fail("listen EMFILE: too many servers", "EMFILE");
    // The handler is built before the server exists, when a wanted port of 0 does not yet tell the
    // real one. Both share this number, which is filled in once the server listens; a plain copy
    // would report port 0 to the page.
    auto port = std::make_shared<std::uint16_t>(wanted);
    auto answer = [&runtime = runtime, ask_page = std::move(ask_page), port](LocalRequest request) {
        return serve(runtime, ask_page, *port, std::move(request));
    };
    auto server = LocalServer::listen(runtime, wanted, answer, is_for_this_computer);
    if (!server) {
        std::string_view code = server.error().kind == failure::address_in_use ? "EADDRINUSE" : "EACCES";
        return fail("listen " + std::string(code) + ": address already in use 127.0.0.1:" +
                        std::to_string(wanted) + " (" + server.error().text + ")",
                    code);
    }
    *port = server->port();
    // The key is the real port, not the wanted one, so that `close` and `has` work with the number
    // returned here.
    open.insert_or_assign(*port, std::move(*server));
    return *port;
}

}  // namespace kq
