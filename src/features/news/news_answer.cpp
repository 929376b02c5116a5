/*
 * Checks the news service's answer and turns it into entries for the status bar. Each item is
 * validated and put into a sorted map, from which the first entries are taken.
 */
#include "features/news/news_answer.h"

#include <map>
#include <ranges>

#include "base/numbers.h"
#include "base/text.h"
#include "base/web_address.h"

namespace kq {
namespace {

// Limits for the news in the status bar. Nobody reads more than this, and more would keep the pages busy for
// minutes.
constexpr std::size_t most_entries = 100, longest_text = 500;

Json news_entry(const Json& item, std::int64_t id, const std::string& text) {
    Json entry{{"id", "fnm2-news:" + std::to_string(id)},
               {"text", first_characters(text, longest_text)},
               {"action", "none"}};
    // An item without a usable web address stays in the list, but a click on it does nothing.
    auto url = trimmed_text_at(item, "url");
    if (is_web_address(url)) {
        entry["action"] = "open-external";
        entry["url"] = url;
    }
    return entry;
}

}  // namespace

Result<Json> read_news(const Json& answer) {
    const auto invalid = fail("News-Ticker-Antwort ungültig");
    const Json *ok = member(answer, "ok"), *items = member(answer, "items");
    if (!ok || !ok->is_boolean() || !items || !items->is_array()) return invalid;
    if (!*ok) return fail("News-Ticker-API meldete einen Fehler");

    // The id decides between items with equal "sort_order": (2, 7), (1, 9), (1, 4) come out as 4,
    // 9, 7. The limit applies after sorting.
    std::multimap<std::pair<double, std::int64_t>, Json> found;  // the news, sorted by "sort_order" and id
    for (const Json& item : *items) {
        auto place = number_at(item, "sort_order"), number = number_at(item, "id");
        auto text = trimmed_text_at(item, "text");
        // A missing text makes the answer invalid, but an empty one just leaves the item out.
        if (!place || !number || !optional_text_at(item, "text")) return invalid;
        auto id = saturate<std::int64_t>(*number);
        if (!text.empty()) found.emplace(std::pair(*place, id), news_entry(item, id, text));
    }
    Json entries = Json::array();
    for (auto& [place, entry] : found | std::views::take(most_entries)) entries.push_back(std::move(entry));
    return entries;
}

}  // namespace kq
