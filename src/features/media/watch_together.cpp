/*
 * Carries the messages for watching a video together between pages and the server, and searches
 * the video service. Messages in both directions go through `clean_watch_message`, which checks
 * them against the table `allowed` and builds a new object from the values that pass. Outgoing
 * ones are then wrapped in a plugin command, and incoming ones become an event for the pages. The
 * search is separate from this: it posts the query as JSON and collects the videos from wherever
 * they are in the nested answer.
 */
#include "features/media/watch_together.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/clean_text.h"
#include "base/moment.h"
#include "base/numbers.h"
#include "base/services.h"
#include "base/text.h"
#include "features/media/media_state.h"
#include "session/properties.h"

namespace kq {
namespace {

constexpr std::string_view plugin_name = "ostrel-w2g";
constexpr std::size_t longest_address = 2048, longest_id = 128, longest_query = 200, most_results = 20;
// The deepest level of the service's answer that `collect` still reads. It bounds the recursion,
// because the shape of the answer is up to the service.
constexpr int deepest = 24;

// A function that checks one value of a message. It returns the value as it may be sent, or nullopt if the
// value is not allowed.
using Cleaner = std::optional<Json> (*)(const Json& value);

// Finds a member of an object, even if its value is null. `member` does not find null, but a message that
// contains null must be refused.
const Json* named(const Json& object, const char* key) {
    auto found = object.find(key);
    return found == object.end() ? nullptr : &*found;
}

// A text that is too long is refused, not shortened: a shortened address or id would mean
// something else.
template <std::size_t longest>
std::optional<Json> clean_text_value(const Json& value) {
    if (!value.is_string()) return {};
    auto& text = value.get_ref<const std::string&>();
    return first_characters(text, longest) == text ? std::optional(value) : std::nullopt;
}

// Allows whole numbers from 0 and limits them to the range of a signed 64-bit integer. For
// example, 3.0 becomes 3, while 3.5 and -1 are refused.
std::optional<Json> clean_number(const Json& value) {
    constexpr auto most = std::numeric_limits<std::int64_t>::max();
    if (value.is_number_unsigned()) return std::min<std::uint64_t>(value.get<std::uint64_t>(), most);
    if (!value.is_number()) return {};
    double number = value.get<double>();
    if (!(number >= 0) || number != std::floor(number)) return {};
    return saturate<std::int64_t>(number);
}

// Copies just "status" and "time". The time may be missing, but if it is there, it must be a
// finite number from 0; null is refused because `named` finds it.
std::optional<Json> clean_status(const Json& value) {
    auto status = text_at(value, "status");
    if (status != "paused" && status != "playing") return {};
    Json clean{{"status", status}};
    if (auto time = named(value, "time")) {
        if (!time->is_number() || !std::isfinite(time->get<double>()) || time->get<double>() < 0) return {};
        clean["time"] = time->get<double>();
    }
    return clean;
}

std::optional<Json> clean_flag(const Json& value) {
    return value.is_boolean() ? std::optional(value) : std::nullopt;
}

// The members that a payload may have, each with its check. A member that is not in this table is
// dropped from messages in both directions, so a new one must be added here first.
constexpr std::pair<const char*, Cleaner> allowed[] = {{"videoUrl", clean_text_value<longest_address>},
                                                       {"followingId", clean_number},
                                                       {"followingUniqueId", clean_text_value<longest_id>},
                                                       {"status", clean_status},
                                                       {"guestControl", clean_flag}};

// The video service gives a text as "simpleText", or in pieces as "runs".
std::string text_of(const Json& video, const char* key) {
    auto found = member(video, key);
    if (!found) return "";
    if (auto text = optional_text_at(*found, "simpleText")) return *text;
    std::string joined;
    if (auto runs = member(*found, "runs"); runs && runs->is_array())
        for (auto& run : *runs) joined += text_at(run, "text");
    return joined;
}

// Exactly 11 letters, digits, "-" or "_". The id is later put into addresses in place of
// "{video}", so it must not contain characters like "/" or "&".
bool is_video_id(std::string_view id) {
    return id.size() == 11 && std::ranges::all_of(id, [](char c) {
               return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                      c == '-' || c == '_';
           });
}

// Walks through objects and arrays, depth first, and adds each video it finds to `results`, so the
// videos keep the order in which they are met.
void collect(const Json& value, int depth, Json& results, std::set<std::string>& seen) {
    // Each call checks the number of results, so after the twentieth video the loops still running
    // in outer calls add nothing more.
    if (depth > deepest || results.size() >= most_results || !value.is_structured()) return;
    auto video = member(value, "videoRenderer");
    if (!video || !video->is_object()) {
        for (auto& inner : value) collect(inner, depth + 1, results, seen);
        return;
    }
    auto id = text_at(*video, "videoId"), title = text_of(*video, "title");
    // The order matters: the id is remembered only if there is a title. So an entry without a
    // title does not hide a later, complete entry of the same video.
    if (!is_video_id(id) || title.empty() || !seen.insert(id).second) return;
    // Takes the first member if it exists, even if its text turns out empty, and otherwise the
    // second.
    auto either = [&](const char* first, const char* second) {
        return text_of(*video, member(*video, first) ? first : second);
    };
    results.push_back({{"videoId", id},
                       {"title", title},
                       {"channel", either("ownerText", "longBylineText")},
                       {"duration", text_of(*video, "lengthText")},
                       {"views", either("shortViewCountText", "viewCountText")},
                       {"published", text_of(*video, "publishedTimeText")}});
}

Json read_video_results(const Json& answer) {
    Json results = Json::array();
    std::set<std::string> seen;
    collect(answer, 0, results, seen);
    return results;
}

std::string search_language(std::string_view locale) {
    auto language = ascii_lower(locale.substr(0, 2));
    // "de-DE" and "de" give "de". "POSIX" also begins with two letters, but a third letter
    // follows, so it gives "en". "C" is too short and gives "en", too; `is_code` is tested first,
    // so `locale[2]` is read only if it exists.
    bool is_code =
        language.size() == 2 && std::ranges::all_of(language, [](char c) { return c >= 'a' && c <= 'z'; });
    // Some locales, like "POSIX", do not begin with a language code. Then use English.
    return is_code && (locale.size() == 2 || !std::isalpha(static_cast<unsigned char>(locale[2]))) ? language
                                                                                                   : "en";
}

}  // namespace

std::optional<Json> clean_watch_message(const Json& message) {
    auto type = text_at(message, "type");
    if (type != "control" && type != "update-status" && type != "player-closed") return {};
    Json clean = Json::object();
    // A payload that is missing or null is allowed and becomes an empty object. Any other payload
    // that is not an object makes the message invalid.
    if (auto payload = member(message, "payload"); payload && !payload->is_null()) {
        if (!payload->is_object()) return {};
        for (auto& [key, cleaner] : allowed)
            if (auto value = named(*payload, key)) {
                auto cleaned = cleaner(*value);
                if (!cleaned) return {};
                clean[key] = std::move(*cleaned);
            }
    }
    return Json{{"type", type}, {"payload", std::move(clean)}};
}

// Checks the message before the connection, so a page learns of a wrong message even while it is
// not connected.
Task<> send_watch_together(std::shared_ptr<Tab> tab, Json message) {
    auto clean = clean_watch_message(message);
    if (!clean) co_return fail("Ungültige Watch-Together-Nachricht");
    if (!tab || !tab->session.is_connected()) co_return fail("failure.notConnected");
    CO_TRY(co_await send_request(
        tab, "plugincmd",
        {{"name", std::string(plugin_name)}, {"data", json_text(*clean)}, {"targetmode", "1"}}));
    co_return Result<>();
}

void receive_watch_together(Tab& tab, const Command& news) {
    // Other plugins use the same command, so the name decides whether the data is parsed at all.
    if (prop_text(news.params, "name") != plugin_name) return;
    auto message = parse_json(prop_text(news.params, "data"));
    auto clean = message ? clean_watch_message(*message) : std::nullopt;
    auto sender = prop_int(news.params, "invokerid");
    // Ignore the user's own messages, because some servers send a message back to its sender, too.
    if (!clean || sender < 1 || sender == tab.session.own_clid) return;
    // The name that the tab shows for the sender comes first. The name in the command is the
    // fallback if the tab has none.
    auto name = shown_name(tab, sender);
    if (name.empty()) name = clean_property("invokername", prop_text(news.params, "invokername"));
    emit_tab_event(tab, "media:on-watch-together",
                   {{"message", std::move(*clean)},
                    {"clientId", sender},
                    {"clientUniqueId", limited_text(prop_text(news.params, "invokeruid"))},
                    {"clientName", limited_text(name)},
                    {"timestamp", unix_milliseconds()}});
}

Task<Json> search_videos(Http http, std::string service, std::string query, std::string locale) {
    // Spaces are removed before the text is cut, so they do not use up the 200 characters. A query
    // of nothing but spaces gives an empty list without asking the service.
    query = first_characters(trim(query), longest_query);
    if (query.empty()) co_return Json::array();
    auto url = CO_TRY(service_url(service, "/youtubei/v1/search?prettyPrint=false"));
    Json client{
        {"clientName", "WEB"}, {"clientVersion", "2.20250101.00.00"}, {"hl", search_language(locale)}};
    Json body{{"context", {{"client", std::move(client)}}}, {"query", query}};
    auto answer = co_await http(HttpRequest{.url = url,
                                            .headers = {{"content-type", "application/json"}},
                                            .body = json_text(body),
                                            .timeout = seconds(10)});
    const std::string name = "YouTube";
    // There are three kinds of failure: no answer at all, where a timeout has its own text, a
    // status outside 200 to 299, and a body that is not JSON. JSON without any videos is no
    // failure and gives an empty list.
    if (!answer)
        co_return fail(answer.error() == http_timeout ? "failure.serviceSlow" : "failure.serviceSilent",
                       {{"service", name}});
    auto status = " (" + std::to_string(answer->status) + ")";
    if (answer->status < 200 || answer->status > 299)
        co_return fail("failure.serviceError", {{"service", name}, {"status", status}});
    auto found = parse_json(answer->body);
    if (!found) co_return fail("failure.serviceAnswer", {{"service", name}, {"status", status}});
    co_return read_video_results(*found);
}

}  // namespace kq
