#include <QUrl>

#include "base/text.h"
#include "base/web_address.h"
#include "features/features.h"
#include "features/link_previews/page_head.h"
#include "features/program.h"
#include "ipc/router.h"
#include "runtime/http.h"

namespace kq {
namespace {

constexpr int most_requests = 5;  // the first request and four redirects
constexpr std::size_t most_bytes = 512 << 10;
constexpr std::size_t most_kept = 300;
constexpr auto kept_for = std::chrono::minutes(30);

struct Kept {
    Time since;
    Json preview;  // null = there is no preview for this link
};

struct LinkPreviews {
    Runtime& runtime;
    Http http;
    std::map<std::string, Kept> kept;  // by the link
};

// Reads the web page behind a link, and returns its preview. This function follows redirects itself, so that
// they may switch between https and http, as in a browser.
Task<Json> read_page(const Http& http, std::string link) {
    QUrl address = read_address(link);
    for (int i = 0; i < most_requests; ++i) {
        auto answer = CO_TRY(co_await http(
            {.url = address.toEncoded(QUrl::RemoveFragment).toStdString(),
             .headers = {{"User-Agent", "Mozilla/5.0 (compatible; TalvoriKQ-LinkPreview/1.0)"},
                         {"Accept", "text/html,application/xhtml+xml"},
                         {"Accept-Language", "de,en;q=0.8"}},
             .timeout = seconds(7),
             .body_limit = most_bytes,
             .accepts_partial_body = true,
             .may_connect = [](const std::string& number) { return reach_of(number) == Reach::internet; }}));
        if (answer.status >= 300 && answer.status < 400) {
            QUrl next = read_address(answer.header("location"));
            address = next.isEmpty() ? QUrl() : address.resolved(next);
            if (!is_web_address(address)) co_return nullptr;
            continue;
        }
        auto type = answer.header("content-type");
        bool is_page = answer.status >= 200 && answer.status < 300 && (type.empty() || type.contains("html"));
        if (!is_page) co_return nullptr;
        auto preview =
            scan_link_preview(valid_text(std::move(answer.body)), address.toEncoded().toStdString());
        for (auto key : {"title", "description", "image"})
            if (!text_at(preview, key).empty()) co_return preview;
        co_return nullptr;
    }
    co_return nullptr;
}

void keep(LinkPreviews& previews, const std::string& link, const Json& preview) {
    auto now = previews.runtime.now();
    if (previews.kept.size() >= most_kept)
        std::erase_if(previews.kept, [&](auto& each) { return now - each.second.since >= kept_for; });
    if (previews.kept.size() >= most_kept) previews.kept.clear();
    previews.kept[link] = {now, preview};
}

Task<Json> preview_of(LinkPreviews& previews, std::string link) {
    auto scheme = address_scheme(link);
    if (scheme.empty()) co_return fail("Ungültige URL");
    if (scheme != "http" && scheme != "https") co_return fail("Nur http(s)-Links");
    if (address_host(link).empty()) co_return fail("Ungültige URL");

    auto known = previews.kept.find(link);
    if (known != previews.kept.end() && previews.runtime.now() - known->second.since < kept_for)
        co_return known->second.preview;
    auto preview = (co_await read_page(previews.http, link)).value_or(nullptr);
    keep(previews, link, preview);
    co_return preview;
}

}  // namespace

// What a linked page says about itself, for the card below a message. Links come from strangers: only pages
// on the internet are read, never ones of the user's own network or computer, and no more than their
// beginning.
void add_link_previews(Program& program) {
    auto previews = std::make_shared<LinkPreviews>(program.runtime, program.http);
    program.router.add("chat:get-link-preview", [previews](IpcRequest& request) {
        return preview_of(*previews, std::string(trim(text_or_member(request.payload, "url"))));
    });
}

}  // namespace kq
