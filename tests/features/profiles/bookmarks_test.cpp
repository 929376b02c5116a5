/*
 * Checks how favourites are saved, replaced, deleted, exported and imported, and how damaged or
 * foreign entries are mended on the way. Each test has its own temporary folder, and the list
 * stored there is the state that its calls share, so every step depends on what the earlier ones
 * wrote. Saving, deleting and importing return the resulting list or a failure, which lets a test
 * compare that result with a later list_bookmarks().
 */
#include "features/profiles/bookmarks.h"

#include <gmock/gmock.h>

#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(Bookmarks, AreSavedReplacedAndDeleted) {
    TemporaryFolder folder;
    const fs::path& data = folder.path;
    // A folder without a bookmarks file counts as an empty list and not as an error.
    EXPECT_EQ(list_bookmarks(data), Json::array());
    auto saved =
        save_bookmark(data, {{"label", " Home "}, {"address", "voice.example.org"}, {"password", "x"}});
    ASSERT_TRUE(saved);
    Json home = (*saved)[0];
    EXPECT_EQ(home["label"], "Home");
    EXPECT_EQ(home["password"], "x");
    // An entry that has `name` but no `label` is accepted too.
    ASSERT_TRUE(save_bookmark(data, {{"id", "b"}, {"name", "Other"}, {"address", "b"}}));
    home["address"] = "new.example.org";
    // `home` is a copy of the stored entry with a new address. The size stays 2 and `home` stays
    // first, so the save replaces the entry in its place and does not append another one.
    saved = save_bookmark(data, home);
    EXPECT_EQ(saved->size(), 2u);
    EXPECT_EQ((*saved)[0], home);
    EXPECT_EQ(*saved, list_bookmarks(data));
    EXPECT_EQ(delete_bookmark(data, "b"), Json::array({home}));

    // The three values fail for different reasons: the first is not an object, the second has no
    // address, and the third has a label that is empty once its spaces are trimmed.
    for (Json invalid : {Json("text"), Json{{"label", "a"}}, Json{{"label", " "}, {"address", "a"}}})
        EXPECT_EQ(save_bookmark(data, invalid),
                  fail("Ungültiger Favorit: Name und Adresse sind erforderlich"));
}

TEST(Bookmarks, OfADamagedListThePagesGetOnlyFavourites) {
    TemporaryFolder folder;
    Json home{{"id", "a"}, {"label", "Home"}, {"address", "x"}};
    // Values of a wrong type do not cost the whole entry. A wrong `id` or `address` becomes an
    // empty string, while the optional `nickname` is dropped. The elements null and 7 are no
    // objects and disappear from the list.
    Json odd{{"id", 7}, {"label", "Odd"}, {"address", Json::array()}, {"nickname", nullptr}};
    Json mended{{"id", ""}, {"label", "Odd"}, {"address", ""}};
    ASSERT_TRUE(write_json_file(folder.path, "bookmarks.json", Json::array({nullptr, home, 7, odd})));
    EXPECT_EQ(list_bookmarks(folder.path), Json::array({home, mended}));
    // Saving starts from the mended list, so replacing `home` does not bring the unusable elements
    // back.
    EXPECT_EQ(save_bookmark(folder.path, home), Json::array({home, mended}));
}

TEST(Bookmarks, ExportAndImportRoundTrip) {
    // The import goes to a second folder. In the first one the entries would already exist, and
    // the comparison would prove nothing about the file.
    TemporaryFolder folder, other;
    const fs::path& data = folder.path;
    for (auto label : {"a", "b"})
        ASSERT_TRUE(save_bookmark(
            data, {{"label", label}, {"address", "x"}, {"password", "p"}, {"channelPassword", "c"}}));
    // A user may give the exported favourites to friends, so the file contains no passwords unless the user
    // wants them.
    EXPECT_EQ(export_bookmarks_file(data, data / "out.json", false), (Json{{"count", 2}}));
    // Without its first letter, the text matches both `password` and `channelPassword`.
    EXPECT_FALSE(read_file(data / "out.json")->contains("assword"));
    EXPECT_EQ(export_bookmarks_file(data, data / "out.json", true), (Json{{"count", 2}}));
    // The second round imports the same file again and must find both entries already there,
    // instead of growing the list to four.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(import_bookmarks_file(other.path, data / "out.json"), list_bookmarks(data));

    auto import_text = [&](std::string_view text) {
        EXPECT_TRUE(write_file(data / "in.json", text));
        return import_bookmarks_file(data, data / "in.json");
    };
    // An object is the wrong format altogether. An array has the right format, but here neither
    // element is usable: 1 is no object and the other has no address. Neither failure changes the
    // two stored favourites.
    EXPECT_EQ(import_text("{}"), fail("Ungültiges Favoriten-Format"));
    EXPECT_EQ(import_text("[1, {\"label\": \"x\"}]"), fail("Keine gültigen Favoriten gefunden"));
    EXPECT_EQ(list_bookmarks(data).size(), 2u);
}

TEST(Bookmarks, ImportedOnesNeitherConnectUnaskedNorFillTheList) {
    TemporaryFolder folder;
    // The label contains U+202E, which reverses the direction of the text after it, and a line
    // break. The import strips both. It also drops the members that would connect automatically,
    // vouch for a server key or use a privilege key.
    Json stranger{{"id", "s"},           {"label", "Home\u202e\n"}, {"address", "evil.example"},
                  {"autoConnect", true}, {"serverKey", "a2V5"},     {"privilegeKey", "p"}};
    ASSERT_TRUE(write_json_file(folder.path, "in.json", Json::array({stranger})));
    Json mended{{"id", "s"}, {"label", "Home"}, {"address", "evil.example"}};
    EXPECT_EQ(import_bookmarks_file(folder.path, folder.path / "in.json"), Json::array({mended}));
    // Too many entries make the whole import fail; it does not keep the first ones.
    ASSERT_TRUE(write_json_file(folder.path, "in.json", Json::array_t(3000, stranger)));
    EXPECT_FALSE(import_bookmarks_file(folder.path, folder.path / "in.json"));
    // A single entry can be too large as well, so the number of entries is not the only limit.
    stranger["label"] = std::string(5'000'000, 'x');
    ASSERT_TRUE(write_json_file(folder.path, "in.json", Json::array({stranger})));
    EXPECT_FALSE(import_bookmarks_file(folder.path, folder.path / "in.json"));
}

TEST(Bookmarks, AnImportedCopyTakesNothingFromTheUsersOwn) {
    TemporaryFolder folder;
    Json own{{"id", "a"},         {"label", "Home"},     {"address", "x"},    {"nickname", "Ann"},
             {"password", "new"}, {"autoConnect", true}, {"identityId", "i"}, {"useForumIdentity", true}};
    ASSERT_TRUE(save_bookmark(folder.path, own));
    // A failed import becomes null here, so the comparisons below fail with a message instead of
    // reading a missing value.
    auto import = [&](Json theirs) {
        EXPECT_TRUE(write_json_file(folder.path, "in.json", Json::array({theirs})));
        return import_bookmarks_file(folder.path, folder.path / "in.json").value_or(Json());
    };
    Json theirs{{"id", "a"}, {"label", "Home"}, {"address", "x"}, {"nickname", "Bob"}};
    // Id, label and address are the same, so this is the user's own favourite, and the different
    // nickname does not replace "Ann".
    EXPECT_EQ(import(theirs), Json::array({own}));
    auto elsewhere = theirs;
    // The file now names a channel that the user's entry lacks. After such an import the entry
    // must no longer connect automatically, or the user would land in a channel chosen by somebody
    // else.
    elsewhere["defaultChannel"] = "Trap";
    EXPECT_FALSE(import(elsewhere)[0].contains("autoConnect"));
    // The previous import changed the entry, so the next steps need the original again.
    ASSERT_TRUE(save_bookmark(folder.path, own));
    // The same id with another address is a different favourite. It gets a new id and leaves the
    // user's entry alone. The second round must recognise this copy, so the list stays at two.
    theirs["address"] = "y";
    for (int i = 0; i < 2; ++i) {
        Json list = import(theirs);
        ASSERT_EQ(list.size(), 2u);
        EXPECT_EQ(list[0], own);
        EXPECT_NE(list[1]["id"], "a");
    }
    // The user has already created this favourite and now imports the same one from a friend. The import adds
    // the missing password, but no second favourite.
    ASSERT_TRUE(save_bookmark(folder.path, {{"id", "c"}, {"label", "Clan"}, {"address", "z"}}));
    Json list =
        import({{"id", "t"}, {"label", "Clan"}, {"address", "z"}, {"nickname", "Bob"}, {"password", "in"}});
    ASSERT_EQ(list.size(), 3u);
    // The ids "t" and "c" differ, but label and address match, so the entries are merged. The
    // user's id stays, the missing password is added, and the nickname "Bob" is not taken over.
    EXPECT_EQ(list[2], Json({{"id", "c"}, {"label", "Clan"}, {"address", "z"}, {"password", "in"}}));
}

TEST(Bookmarks, OldOnesKeepTheirIdentity) {
    TemporaryFolder folder;
    const fs::path& data = folder.path;
    // The first identity id is in the map given below and becomes "new". The second is not in the
    // map and stays "lost". The third entry has no address and is the one skipped.
    ASSERT_TRUE(write_json_file(data, "old.json",
                                {{{"id", "1"}, {"name", "A"}, {"address", "a"}, {"identityId", "old"}},
                                 {{"name", "B"}, {"address", "b"}, {"identityId", "lost"}},
                                 {{"name", "C"}}}));
    EXPECT_EQ(import_old_bookmarks(data, data / "old.json", {{"old", "new"}}),
              (Json{{"imported", 2}, {"skipped", 1}}));
    // After an import, the user changes a favourite. Importing it again must not overwrite these changes.
    Json changed = list_bookmarks(data)[0];
    changed["label"] = "Mine";
    ASSERT_TRUE(save_bookmark(data, changed));
    // A and B are already there and C is still unusable, which makes three skipped. B is
    // recognised although its old entry has no id. The empty map does not matter, because skipped
    // entries keep the identity from the first import.
    EXPECT_EQ(import_old_bookmarks(data, data / "old.json", {}), (Json{{"imported", 0}, {"skipped", 3}}));
    Json list = list_bookmarks(data);
    EXPECT_EQ(list[0]["label"], "Mine");
    EXPECT_EQ(list[0]["identityId"], "new");
    EXPECT_EQ(list[1]["identityId"], "lost");
    EXPECT_EQ(import_old_bookmarks(data, "/none", {}),
              fail("Keine Favoriten von Talvori 2 gefunden (/none)"));
}

}  // namespace
}  // namespace kq
