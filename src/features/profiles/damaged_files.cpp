#include "features/profiles/damaged_files.h"

#include <unistd.h>

#include <cerrno>

#include "base/json_reader.h"
#include "voice/voice_settings.h"

namespace kq {
namespace {

// Parses a damaged file up to the first error. If the error comes right after the name of a member, the
// member's value is null.
Json readable_part(std::string_view text) {
    Json value;
    JsonReader reader(value);
    Json::sax_parse(text, &reader);
    return value;
}

void keep_records_with(Json& records, std::initializer_list<const char*> needed) {
    if (!records.is_array()) records = Json::array();
    std::erase_if(records.get_ref<Json::array_t&>(), [&](const Json& record) {
        return std::ranges::any_of(needed, [&](const char* key) { return text_at(record, key).empty(); });
    });
}

// Each of these functions gets the part of a damaged file that could still be read. It removes invalid
// entries, and returns how many are left.
std::size_t tidy_identities(Json& document) {
    keep_records_with(document["identities"], {"id", "privateKey"});
    return document["identities"].size();
}
std::size_t tidy_bookmarks(Json& list) {
    keep_records_with(list, {"id", "label", "address"});
    return list.size();
}
std::size_t tidy_settings(Json& settings) {
    std::erase_if(settings.get_ref<Json::object_t&>(),
                  [](const auto& each) { return each.second.is_null(); });
    return settings.size();
}
std::size_t tidy_known_servers(Json& servers) {
    std::erase_if(servers.get_ref<Json::object_t&>(),
                  [](const auto& each) { return !each.second.is_string(); });
    return servers.size();
}
// Switches push-to-talk on. The user may have chosen push-to-talk in the damaged part of the file, and nobody
// must hear them unexpectedly.
std::size_t tidy_sound(Json& settings) {
    const Json known = voice_settings_json({});
    std::erase_if(settings.get_ref<Json::object_t&>(), [&](const auto& each) {
        return !known.contains(each.first) || !read_voice_settings({{each.first, each.second}});
    });
    std::size_t rescued = settings.size();
    settings["pushToTalk"] = true;
    return rescued;
}
// Deletes a damaged login to the forum, because a part of it would be useless.
std::size_t drop_forum_login(Json& account) {
    account = nullptr;
    return 0;
}

template <Json::value_t kind>
bool is_whole(std::string_view text) {
    auto value = parse_json(text);
    return value && (value->is_null() || value->type() == kind);
}
// Whether the file with the user's identities is undamaged. A record may lack some members, as in files from
// other programs. But if a member has the wrong type, the file counts as damaged. Otherwise the identity
// would disappear from the list, and the user would not know why.
bool is_whole_identities(std::string_view text) {
    if (!is_whole<Json::value_t::object>(text)) return false;
    const Json document = *parse_json(text);
    auto records = member(document, "identities");
    return !records || (records->is_array() && std::ranges::all_of(*records, [](const Json& record) {
                            return record.is_object() &&
                                   std::ranges::all_of(std::array{"id", "privateKey"}, [&](const char* key) {
                                       auto value = member(record, key);
                                       return !value || value->is_string();
                                   });
                        }));
}
bool is_whole_sound(std::string_view text) {
    return parse_voice_settings(text).has_value();
}

struct UserFile {
    const char* name;
    Json::value_t kind;
    std::size_t (*tidy)(Json&);
    bool (*is_whole)(std::string_view text);
};
using enum Json::value_t;
constexpr UserFile user_files[] = {
    {"identities.json", object, tidy_identities, is_whole_identities},
    {"bookmarks.json", array, tidy_bookmarks, is_whole<array>},
    {"settings.json", object, tidy_settings, is_whole<object>},
    {"known-servers.json", object, tidy_known_servers, is_whole<object>},
    {"known-server-ids.json", object, tidy_known_servers, is_whole<object>},
    {"audio-device-prefs.json", object, tidy_sound, is_whole_sound},
    {"forum.json", object, drop_forum_login, is_whole<object>},
};

}  // namespace

UnreadableFiles find_unreadable_files(const fs::path& data_dir) {
    UnreadableFiles found;
    for (const UserFile& file : user_files) {
        const fs::path path = data_dir / file.name;
        if (::access(path.c_str(), R_OK) == 0 || errno == ENOENT) continue;
        found.reason = errno;
        found.paths.push_back(path.string());
    }
    return found;
}

std::vector<DamagedFile> mend_damaged_files(const fs::path& data_dir) {
    std::vector<DamagedFile> damaged;
    for (const auto& [name, kind, tidy, is_whole] : user_files) {
        auto text = read_file(data_dir / name);
        if (!text || is_whole(*text)) continue;  // a file that is missing or cannot be read is not damaged
        Json rest = readable_part(*text);
        if (rest.type() != kind) rest = Json(kind);
        std::size_t rescued = tidy(rest);
        auto replace = [&](Json& value) { value = rest; };
        if (update_json_file(data_dir, name, replace, [](const Json&) { return false; }))
            damaged.push_back({name, rescued});
    }
    return damaged;
}

void add_damaged_files_request(Router& router, const fs::path& data_dir) {
    Json files = Json::array();
    for (const DamagedFile& file : mend_damaged_files(data_dir))
        files.push_back({{"name", file.name}, {"rescued", file.rescued}});
    router.add("app:take-damaged-files",
               [files = std::move(files), folder = data_dir.string()](IpcRequest&) mutable -> Task<Json> {
                   co_return Json{{"folder", folder}, {"files", std::exchange(files, Json::array())}};
               });
}

}  // namespace kq
