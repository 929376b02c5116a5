#include "features/chat/history.h"

#include <algorithm>
#include <map>

#include "base/clean_text.h"
#include "base/moment.h"
#include "session/properties.h"

namespace kq {
namespace {

std::string first_text(const PropertyMap& row, std::initializer_list<const char*> keys,
                       std::string fallback = "") {
    for (auto key : keys)
        if (row.contains(key)) return limited_text(clean_property(key, prop_text(row, key)));
    return fallback;
}

std::int64_t time_of(const Json& message) {
    return integer_at(message, "timestamp").value_or(0);
}

}  // namespace

void merge_history(std::deque<Json>& messages, const std::string& conversation,
                   const std::vector<PropertyMap>& rows, const Session& session) {
    auto now = unix_milliseconds();
    auto self = session.clients.find(session.own_clid);
    std::multimap<std::int64_t, const Json*> known;  // the messages that the tab already has, by time
    for (const Json& message : messages)
        if (text_at(message, "channelId") == conversation) known.emplace(time_of(message), &message);
    std::vector<Json> missed;
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const PropertyMap& row = rows[i];
        auto text = first_text(row, {"msg", "message"});
        if (text.empty()) continue;
        auto time = prop_int(row, "timestamp");
        if (time < 1) time = now;
        auto author = first_text(row, {"sender_name", "invokername"}, "Unbekannt");
        auto unique_id = first_text(row, {"sender_unique_id", "invokeruid"});

        auto [begin, end] = known.equal_range(time);
        auto same = std::find_if(begin, end, [&](auto& each) {
            return text_at(*each.second, "text") == text && text_at(*each.second, "author") == author;
        });
        if (same != end) {
            // The tab already has this message, so skip the server's copy. Also remove the message from
            // `known`, so that it matches only one of the server's messages. If a person has written the same
            // text twice, but the tab has only one of the two messages, the other one is then added.
            known.erase(same);
            continue;
        }
        Json message{{"id", "hist-" + conversation + "-" + std::to_string(time) + "-" + std::to_string(i)},
                     {"channelId", conversation},
                     {"timestamp", time},
                     {"author", author},
                     {"text", text},
                     {"connectionId", session.id}};
        if (!unique_id.empty()) {
            message["authorUid"] = unique_id;
            message["own"] = self && prop_text(*self, "client_unique_identifier") == unique_id;
        }
        missed.push_back(std::move(message));
    }
    for (Json& message : missed)
        messages.insert(std::ranges::upper_bound(messages, time_of(message), {}, time_of),
                        std::move(message));
}

}  // namespace kq
