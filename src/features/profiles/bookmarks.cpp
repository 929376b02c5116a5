#include "features/profiles/bookmarks.h"

#include <algorithm>

#include "base/clean_text.h"
#include "base/text.h"
#include "connection/server_address.h"

namespace kq {
namespace {

constexpr std::string_view file_name = "bookmarks.json";
constexpr std::size_t most_imported = 2000;
constexpr std::uint64_t largest_import = 4 << 20;  // limited because the main window loads all bookmarks

// While the program connects, it may ask the user questions, for example whether they accept a changed key of
// the server. This removes stored answers from a bookmark, so that the user is asked each time. An imported
// file must not be able to answer for the user.
void without_answers(Json& bookmark) {
    for (auto key :
         {"serverKey", "privilegeKey", "reconnect", "newTab", "keepsTrying", "keepsActiveIdentity", "cameAs"})
        bookmark.erase(key);
}

// Adds the members that every bookmark has. Returns null if this cannot be a bookmark. Files from others call
// the label "name".
Json complete(Json bookmark) {
    auto name_at = [&](const char* key) { return std::string(trim(clean_line(text_at(bookmark, key)))); };
    auto label = name_at("label");
    if (label.empty()) label = name_at("name");
    std::string address(trim(text_at(bookmark, "address")));
    if (label.empty() || address.empty()) return nullptr;
    if (text_at(bookmark, "id").empty()) bookmark["id"] = random_hex(32);
    without_answers(bookmark);
    bookmark["label"] = label;
    bookmark["address"] = address;
    return bookmark;
}

// Removes invalid values from a list of bookmarks. A file that is damaged or was written by hand may contain
// anything, but pages expect texts.
void make_list_safe(Json& list) {
    std::erase_if(list.get_ref<Json::array_t&>(), [](const Json& each) { return !each.is_object(); });
    for (Json& bookmark : list) {
        without_answers(bookmark);
        for (auto key : {"id", "label", "address"}) bookmark[key] = text_at(bookmark, key);
        for (auto key : {"nickname", "password", "defaultChannel", "channelPassword", "identityId"})
            if (bookmark.contains(key) && !bookmark[key].is_string()) bookmark.erase(key);
    }
}

Result<Json> change_bookmarks(const fs::path& data_dir, const std::function<void(Json& list)>& change) {
    return update_json_file(
        data_dir, file_name,
        [&](Json& list) {
            if (list.is_null()) list = Json::array();
            make_list_safe(list);
            change(list);
        },
        [](const Json& list) { return list.is_null() || list.is_array(); });
}

void put(Json& list, Json bookmark) {
    for (Json& other : list)
        if (text_at(other, "id") == text_at(bookmark, "id")) {
            other = std::move(bookmark);
            return;
        }
    list.push_back(std::move(bookmark));
}

void fill_empty(Json& bookmark, const Json& from, std::initializer_list<const char*> keys) {
    for (auto key : keys)
        if (auto text = text_at(from, key); text_at(bookmark, key).empty() && !text.empty())
            bookmark[key] = text;
}

// Adds or updates a bookmark from an imported file. The file may be from somebody else, or older than the
// list. So the user's own choices stay: the nickname and identity for the server, and whether the program
// connects automatically. `before` is the length of the list before the import.
void merge_imported(Json& list, std::ptrdiff_t before, Json bookmark) {
    auto same = [&](const Json& each, const char* key) {
        return text_at(each, key) == text_at(bookmark, key);
    };
    auto leads_there = [&](const Json& each) {
        return is_same_server(text_at(each, "address"), text_at(bookmark, "address"));
    };
    auto own = std::ranges::find_if(list, [&](const Json& each) { return same(each, "id"); });
    if (own != list.end() && leads_there(*own)) {
        for (auto key : {"nickname", "identityId", "autoConnect", "useForumIdentity"}) {
            bookmark.erase(key);
            if (auto chosen = member(*own, key)) bookmark[key] = *chosen;
        }
        fill_empty(bookmark, *own, {"password", "defaultChannel", "channelPassword"});
        // If the import changes the default channel, the program must not connect automatically: the user has
        // not agreed to be heard in the new channel.
        if (!same(*own, "defaultChannel")) bookmark.erase("autoConnect");
        *own = std::move(bookmark);
        return;
    }
    // If the user has the same bookmark under another id, created by hand or by an earlier import, only add
    // the passwords that it lacks.
    auto end = list.begin() + before;
    auto twin = std::find_if(list.begin(), end, [&](const Json& each) {
        return same(each, "label") && same(each, "defaultChannel") && leads_there(each);
    });
    if (twin != end) return fill_empty(*twin, bookmark, {"password", "channelPassword"});
    // If the user has a bookmark with this id for another server, the imported bookmark gets a new id.
    if (own != list.end()) bookmark["id"] = random_hex(32);
    list.push_back(std::move(bookmark));
}

// The list of bookmarks in a file. The file is either the list itself, or an object with the member
// "bookmarks".
const Json& listed(const Json& document) {
    auto list = member(document, "bookmarks");
    return list ? *list : document;
}

}  // namespace

Json list_bookmarks(const fs::path& data_dir) {
    Json list = read_json_file(data_dir, file_name);
    if (!list.is_array()) return Json::array();
    make_list_safe(list);
    return list;
}

Result<Json> save_bookmark(const fs::path& data_dir, const Json& bookmark) {
    Json whole = complete(bookmark);
    if (whole.is_null()) return fail("failure.favoriteInvalid");
    return change_bookmarks(data_dir, [&](Json& list) { put(list, whole); });
}

Result<Json> delete_bookmark(const fs::path& data_dir, std::string_view id) {
    return change_bookmarks(data_dir, [&](Json& list) {
        auto& records = list.get_ref<Json::array_t&>();
        std::erase_if(records, [&](const Json& bookmark) { return text_at(bookmark, "id") == id; });
    });
}

Result<Json> import_bookmarks_file(const fs::path& data_dir, const fs::path& file) {
    auto text = read_file(file, largest_import);
    if (!text) return fail("failure.fileRead", {{"reason", text.error()}});
    auto document = parse_json(decode_text(*text));
    if (!document || !listed(*document).is_array() || listed(*document).size() > most_imported)
        return fail("failure.favoritesFormat");
    std::vector<Json> bookmarks;
    for (const Json& bookmark : listed(*document))
        if (Json whole = complete(bookmark); !whole.is_null()) {
            // The file may be from somebody else, so it must not switch these settings on. With
            // "autoConnect", the program connects by itself, and people on the server hear the user. With
            // "useForumIdentity", the server learns of the user's forum account.
            for (auto key : {"autoConnect", "useForumIdentity"}) whole.erase(key);
            bookmarks.push_back(std::move(whole));
        }
    if (bookmarks.empty()) return fail("failure.favoritesNone");
    return change_bookmarks(data_dir, [&](Json& list) {
        const auto before = std::ptrdiff_t(list.size());
        for (auto& bookmark : bookmarks) merge_imported(list, before, std::move(bookmark));
    });
}

Result<Json> export_bookmarks_file(const fs::path& data_dir, const fs::path& file, bool with_passwords) {
    Json list = list_bookmarks(data_dir);
    if (!with_passwords)
        for (Json& bookmark : list)
            for (auto key : {"password", "channelPassword"}) bookmark.erase(key);
    if (auto written = write_file(file, json_text(list, true) + "\n"); !written)
        return fail("failure.fileWrite", {{"reason", written.error()}});
    return Json{{"count", list.size()}};
}

Result<Json> import_old_bookmarks(const fs::path& data_dir, const fs::path& file, const Json& identity_ids) {
    Json document = parse_json(decode_text(read_file(file).value_or(""))).value_or(Json());
    if (!listed(document).is_array()) return fail("failure.oldFavoritesMissing", {{"file", file.string()}});
    int imported = 0, skipped = 0;
    TRY(change_bookmarks(data_dir, [&](Json& list) {
        for (const Json& old : listed(document)) {
            Json bookmark = complete(old);
            auto is_same = [&](const Json& other) {
                auto same = [&](const char* key) { return text_at(other, key) == text_at(bookmark, key); };
                return same("id") || (same("label") && same("address"));
            };
            if (bookmark.is_null() || std::ranges::any_of(list, is_same)) {
                ++skipped;
                continue;
            }
            // Identities get new ids when they are imported, so the bookmark needs the new id of its
            // identity. If that identity was not imported, the bookmark keeps the old id. Then the program
            // notices that the identity is missing, and asks the user which one to use. Otherwise it would
            // connect with another identity, and the server would take the user for somebody else.
            if (auto ours = member(identity_ids, text_at(bookmark, "identityId")))
                bookmark["identityId"] = *ours;
            list.push_back(std::move(bookmark));
            ++imported;
        }
    }));
    return Json{{"imported", imported}, {"skipped", skipped}};
}

}  // namespace kq
