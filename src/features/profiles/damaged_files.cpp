#include "features/profiles/damaged_files.h"

namespace kq {
namespace {

// What was read before the damage; a name whose value is missing has null.
Json readable_part(std::string_view text) {
    Json value;
    nlohmann::detail::json_sax_dom_parser<Json> builder(value, false);
    Json::sax_parse(text, &builder);
    return value;
}

void keep_records_with(Json& records, std::initializer_list<const char*> needed) {
    if (!records.is_array()) records = Json::array();
    std::erase_if(records.get_ref<Json::array_t&>(), [&](const Json& record) {
        return std::ranges::any_of(needed, [&](const char* key) { return text_at(record, key).empty(); });
    });
}

// Each makes what is left usable, and counts it.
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
struct UserFile {
    const char* name;
    Json::value_t kind;
    std::size_t (*tidy)(Json&);
};
constexpr UserFile user_files[] = {
    {"identities.json", Json::value_t::object, tidy_identities},
    {"bookmarks.json", Json::value_t::array, tidy_bookmarks},
    {"settings.json", Json::value_t::object, tidy_settings},
    {"known-servers.json", Json::value_t::object, tidy_known_servers},
};

}  // namespace

std::vector<DamagedFile> mend_damaged_files(const fs::path& data_dir) {
    std::vector<DamagedFile> damaged;
    for (const auto& [name, kind, tidy] : user_files) {
        auto text = read_file(data_dir / name);
        if (!text) continue;  // missing, or not ours to judge
        auto is_usable = [&](const Json& value) { return value.is_null() || value.type() == kind; };
        if (auto value = parse_json(*text); value && is_usable(*value)) continue;
        Json rest = readable_part(*text);
        if (rest.type() != kind) rest = Json(kind);
        std::size_t rescued = tidy(rest);
        if (update_json_file(data_dir, name, [&](Json& value) { value = rest; }, is_usable))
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
