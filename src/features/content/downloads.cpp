/*
 * Fetches offers from a content catalog into files and keeps that traffic from reaching nearer
 * networks than the catalog itself. limit_http_reach wraps a client so that each request first
 * looks up how near the catalog is. read_offer checks what a page asks for, and download_offer
 * streams the body to disk and turns each kind of failure into its own message.
 */
#include "features/content/downloads.h"

#include <fstream>

#include "base/build_info.h"
#include "base/text.h"
#include "base/web_address.h"
#include "runtime/dns.h"

namespace kq {
namespace {

// Whether a web service runs on this computer, in the user's own network or on the internet. Looks up the
// host name of the service, so it blocks.
Reach reach_of_service(const std::string& address) {
    // Only the first number found counts. A failed lookup gives Reach::internet, the strictest
    // answer, because ask_no_nearer then refuses whatever is nearer.
    auto numbers = look_up_host(address_host(address));
    return numbers ? reach_of(numbers->front()) : Reach::internet;
}

// The parameters are taken by value because the coroutine outlives the call that starts it.
Task<HttpAnswer> ask_no_nearer(Runtime& runtime, Http http, std::string service, HttpRequest request) {
    auto nearest = *co_await runtime.on_thread([&] { return reach_of_service(service); });
    request.may_connect = [nearest](const std::string& number) { return reach_of(number) >= nearest; };
    co_return co_await http(std::move(request));
}

}  // namespace

// The returned client keeps a reference to `runtime`, which must outlive it.
Http limit_http_reach(Runtime& runtime, Http http, std::string catalog) {
    return [&runtime, http = std::move(http), catalog = std::move(catalog)](HttpRequest request) {
        return ask_no_nearer(runtime, http, catalog, std::move(request));
    };
}

Result<Offer> read_offer(const Json& payload) {
    Offer offer{.catalog_id = trimmed_text_at(payload, "catalogId"),
                .address = trimmed_text_at(payload, "downloadUrl")};
    if (offer.catalog_id.empty()) return fail("Ungültige Katalog-ID");
    if (!is_web_address(offer.address)) return fail("Ungültige Download-URL");
    return offer;
}

HttpHeaders content_headers() {
    return {{"User-Agent", "Talvori-KQ/" + std::string(client_version)}};
}

Task<HttpAnswer> download_offer(const Http& http, std::string address, fs::path place,
                                std::function<void(double)> progress, DownloadLimits limits) {
    // Shared, because the receiver is kept in a copyable function while the coroutine still
    // inspects the stream afterwards.
    auto file = std::make_shared<std::ofstream>(place, std::ios::binary);
    if (!*file) co_return fail("failure.downloadSave");
    auto received = std::make_shared<std::uint64_t>(0);
    auto answer =
        co_await http({.url = std::move(address),
                       .headers = content_headers(),
                       .timeout = limits.time,
                       .silence_timeout = seconds(60),
                       .redirects = 10,
                       .receive = [file, received, progress, most = limits.size](std::string_view piece,
                                                                                 std::uint64_t total) {
                           *received += piece.size();
                           // A piece that exceeds the limit is counted but not written. The stream
                           // stays good, so the checks below can tell "too large" from "cannot
                           // save".
                           if (*received > most || !file->write(piece.data(), std::streamsize(piece.size())))
                               return false;
                           // 50 of 200 bytes give 0.25. The cap covers a server that sends more
                           // than it announced.
                           progress(total ? std::min(double(*received) / double(total), 1.0) : 0);
                           return true;
                       }});
    // The order matters: a failed write or an exceeded limit also leaves `*received` above 0, and
    // would otherwise be reported as a broken download.
    if (!answer && answer.error() == http_timeout) co_return fail("failure.downloadSlow");
    if (!answer && !*file) co_return fail("failure.downloadSave");
    if (!answer && *received > limits.size) co_return fail("failure.archiveLarge");
    if (!answer && *received > 0) co_return fail("failure.downloadBroken");
    if (!answer)
        co_return fail("failure.detailed",
                       {{"failure", make_error("failure.download")}, {"detail", answer.error().text}});
    if (answer->status < 200 || answer->status > 299)
        co_return fail("failure.detailed", {{"failure", make_error("failure.download")},
                                            {"detail", std::to_string(answer->status)}});
    // Closing flushes the buffer, so a full disk may only show here.
    file->close();
    if (!*file) co_return fail("failure.downloadSave");
    progress(1);
    co_return std::move(*answer);
}

}  // namespace kq
