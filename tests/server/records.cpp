#include "server/records.h"

#include <algorithm>
#include <unordered_map>

namespace kq {
namespace {

enum class Operation { list, add, change, remove };

struct Verb {
    Operation operation;
    std::string_view list;
    std::string_view answer = {};
    // The names of the properties that identify a record, like a primary key. If a new record has the same
    // values as an old one, it replaces the old one. If there is only one such property, and the command does
    // not set it, the server creates a new id.
    std::vector<std::string_view> key = {};
    // A new record also stores some data about its author. Each pair stands for one property: its name in the
    // record, and its name in the author's data.
    std::vector<std::pair<std::string_view, std::string_view>> signature = {};
};

using enum Operation;

const std::unordered_map<std::string_view, Verb> verbs = {
    {"playlistlist", {list, "playlists", "notifyplaylistlist"}},
    {"playlistinfo", {list, "playlists", "notifyplaylistinfo"}},
    {"playlistcreate",
     {add,
      "playlists",
      "notifyplaylistcreated",
      {"playlist_id"},
      {{"playlist_owner_dbid", "cldbid"}, {"playlist_owner_name", "name"}}}},
    {"playlistedit", {change, "playlists", "", {"playlist_id"}}},
    {"playlistdelete", {remove, "playlists"}},
    {"playlistpermlist", {list, "playlist permissions", "notifyplaylistpermlist"}},
    {"playlistaddperm", {add, "playlist permissions", "", {"playlist_id", "permsid"}}},
    {"playlistdelperm", {remove, "playlist permissions"}},
    {"playlistclientlist", {list, "playlist client permissions", "notifyplaylistclientlist"}},
    {"playlistclientpermlist", {list, "playlist client permissions", "notifyplaylistclientpermlist"}},
    {"playlistclientaddperm", {add, "playlist client permissions", "", {"playlist_id", "cldbid", "permsid"}}},
    {"playlistclientdelperm", {remove, "playlist client permissions"}},
};

// Properties that have one name in commands and another name in lists.
const std::unordered_map<std::string_view, std::string> listed_names = {{"url", "song_url"}};

bool matches(const PropertyMap& record, const PropertyMap& wanted) {
    return std::ranges::all_of(wanted, [&](auto& property) {
        auto found = record.find(property.first);
        return found == record.end() || found->second == property.second;
    });
}

std::string listed_name(std::string_view key) {
    auto found = listed_names.find(key);
    return found == listed_names.end() ? std::string(key) : found->second;
}

}  // namespace

std::optional<Records::Answer> Records::command(const std::vector<Command>& entries,
                                                const PropertyMap& author) {
    auto found = verbs.find(entries[0].name);
    if (found == verbs.end()) return {};
    auto& verb = found->second;
    auto& records = lists[verb.list];
    Answer answer{verb.answer};
    for (auto& entry : entries) {
        PropertyMap params;
        for (auto* map : {&entry.params, &entries[0].params})
            for (auto& [key, value] : *map)
                if (key != "return_code" && !key.starts_with('-')) params.emplace(listed_name(key), value);
        auto same = [&](const PropertyMap& record) {
            return std::ranges::all_of(verb.key, [&](auto part) {
                auto key = listed_name(part);
                return record.contains(key) && params.contains(key) && record.at(key) == params.at(key);
            });
        };
        if (verb.operation == remove) {
            std::erase_if(records, [&](auto& record) { return matches(record, params); });
            if (!verb.answer.empty()) answer.rows.push_back(params);
        } else if (verb.operation == list) {
            std::ranges::copy_if(records, std::back_inserter(answer.rows),
                                 [&](auto& record) { return matches(record, params); });
        } else if (verb.operation == change) {
            for (auto& record : records)
                if (same(record))
                    for (auto& [key, value] : params) record[key] = value;
        } else {
            for (auto& [key, source] : verb.signature)
                params.insert_or_assign(std::string(key), author.at(std::string(source)));
            std::erase_if(records, same);
            if (verb.key.size() == 1) params.emplace(verb.key[0], std::to_string(++last_id));
            records.push_back(params);
            if (!verb.answer.empty()) answer.rows.push_back(params);
        }
    }
    return answer;
}

}  // namespace kq
