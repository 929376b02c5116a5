/*
 * Checks how identities are created, chosen, renamed, deleted, exported and imported, with the
 * emphasis on never losing a private key. The tests share a fixture whose temporary folder holds
 * "identities.json", and they look at it both through the functions and as raw JSON. Pages get
 * records without the key, while choose_identity() returns the identity itself for connecting.
 * Asking for an identity can write to the file: the first request creates one, and choosing one
 * makes it active.
 */
#include "features/profiles/identities.h"

#include <gmock/gmock.h>

#include "support/temporary_folder.h"

namespace kq {
namespace {

struct IdentitiesTest : testing::Test {
    TemporaryFolder folder;
    // Refers to the path inside `folder`, so it must be declared after it.
    const fs::path& data = folder.path;

    Json stored() { return read_json_file(data, "identities.json"); }
    void store(std::string_view content) { ASSERT_TRUE(write_file(data / "identities.json", content)); }
    // The program copies a damaged "identities.json" before it replaces it. Returns the content of all these
    // copies.
    std::string kept_aside() {
        std::string text;
        for (auto& file : fs::directory_iterator(data))
            if (file.path().filename().string().contains(".damaged-")) text += read_file(file.path()).value();
        return text;
    }
};

TEST_F(IdentitiesTest, AnIdentityWithoutAUsableKeyIsNamedAndStays) {
    // The key of the active identity cannot be read. Choosing it must fail with its name in the
    // message, rather than quietly connecting with another identity or replacing the record.
    store(R"({"activeId": "a", "identities": [{"id": "a", "name": "Old", "privateKey": "rubbish"}]})");
    auto before = stored();
    auto chosen = choose_identity(data);
    ASSERT_FALSE(chosen);
    EXPECT_EQ(chosen.error().kind, failure::identity);
    EXPECT_THAT(chosen.error().text, testing::HasSubstr("Old"));
    EXPECT_EQ(stored(), before);
    (void)create_identity(data, "new");
    // An identity with a good key can still be chosen by its id while the unusable one stays in
    // the list.
    EXPECT_TRUE(choose_identity(data, text_at(list_identities(data)[1], "id")));
}

TEST_F(IdentitiesTest, ThereIsAlwaysOneAndItsKeyStaysHere) {
    // The folder is empty, so this call creates the first identity and stores it. The second call
    // below must return the same one.
    auto first = active_identity(data);
    ASSERT_TRUE(first);
    EXPECT_EQ((*first)["name"], "Talvori KQ");
    EXPECT_GE((*first)["securityLevel"], 8);
    EXPECT_EQ(first, active_identity(data));
    EXPECT_FALSE(first->contains("privateKey"));
    // The mask 077 covers all rights of the group and of others. None may be set, because the file
    // contains private keys.
    EXPECT_EQ((fs::status(data / "identities.json").permissions() & fs::perms(077)), fs::perms::none);

    auto second = create_identity(data, " Alice ");
    EXPECT_EQ(list_identities(data), Json::array({*first, *second}));
    EXPECT_EQ((*second)["name"], "Alice");
    // Creating an identity does not activate it: without an id, the first one is still chosen. An
    // unknown id falls back to the active identity as well.
    EXPECT_EQ((*first)["id"], choose_identity(data)->id);
    EXPECT_EQ((*first)["id"], choose_identity(data, "unknown")->id);
    // Choosing by a known id also stores the choice, which is why the second identity is active in
    // the next check.
    EXPECT_EQ((*second)["id"], choose_identity(data, (*second)["id"].get<std::string>())->id);
    EXPECT_EQ(*active_identity(data), *second);

    // Deleting the active identity makes the remaining one active. The last identity cannot be
    // deleted, so there is always one to connect with.
    EXPECT_EQ(delete_identity(data, (*second)["id"].get<std::string>()), Json::array({*first}));
    EXPECT_EQ(*active_identity(data), *first);
    EXPECT_FALSE(delete_identity(data, (*first)["id"].get<std::string>()));
    EXPECT_FALSE(set_active_identity(data, ""));
}

TEST_F(IdentitiesTest, DamagedFileLosesNoKey) {
    ASSERT_TRUE(active_identity(data));
    std::string whole = json_text(stored());
    // The four texts lack the last brace, have one too many, wrap the document in an array, or
    // have an object where the list of identities belongs. The last two are valid JSON of the
    // wrong shape. In each case the program must start again with a new file and keep the whole
    // damaged text in a copy, since it still contains the key.
    for (auto damaged : {whole.substr(0, whole.size() - 1), whole + "}", "[" + whole + "]",
                         "{\"identities\":" + whole + "}"}) {
        store(damaged);
        EXPECT_TRUE(active_identity(data));
        EXPECT_TRUE(create_identity(data, "new"));
        EXPECT_THAT(kept_aside(), testing::HasSubstr(damaged));
    }

    // The program cannot read the file now, but it may be readable later. So the program must not replace it
    // with a new file.
    fs::remove(data / "identities.json");
    // A directory of this name exists but cannot be read as a file, which is neither a missing
    // file nor a damaged one. Creating fails and the list is empty, but nothing is replaced.
    fs::create_directory(data / "identities.json");
    EXPECT_FALSE(active_identity(data));
    EXPECT_FALSE(create_identity(data, "new"));
    EXPECT_EQ(list_identities(data), Json::array());
    EXPECT_TRUE(fs::is_directory(data / "identities.json"));
}

TEST_F(IdentitiesTest, ForeignRecordsAndMembersStay) {
    // The file has a member and a record that the program does not know, an extra member in the
    // identity, no key, and an active id that matches nothing. Reading falls back to identity "a"
    // and passes its extra member on.
    store(
        R"({"later": 1, "identities": ["?", {"id": "a", "name": "A", "colour": "red"}], "activeId": "gone"})");
    EXPECT_EQ(*active_identity(data),
              (Json{{"id", "a"}, {"name", "A"}, {"colour", "red"}, {"hasPrivateKey", false}}));
    ASSERT_TRUE(rename_identity(data, "a", "B"));
    ASSERT_TRUE(create_identity(data, ""));
    // Allowed, because the identity created above remains. The active id must move on to that
    // identity, and the unknown parts must survive all three changes.
    ASSERT_TRUE(delete_identity(data, "a"));
    Json document = stored();
    EXPECT_EQ(document["later"], 1);
    EXPECT_EQ(document["identities"][0], "?");
    // An empty name is replaced by this default.
    EXPECT_EQ(document["identities"][1]["name"], "Neue Identität");
    EXPECT_EQ(document["activeId"], document["identities"][1]["id"]);
}

TEST_F(IdentitiesTest, ExportAndImportRoundTrip) {
    // Written unchanged, the line break in this name would start a second `identity=` line in the
    // exported file. It comes back as a space.
    auto original = create_identity(data, "Ä = \"b\"\nidentity=x");
    std::string id = (*original)["id"];
    ASSERT_TRUE(export_identity_file(data, id, data / "export.ini"));
    EXPECT_EQ(fs::status(data / "export.ini").permissions() & fs::perms(077), fs::perms::none);

    TemporaryFolder other;
    auto imported = import_identity_file(other.path, data / "export.ini");
    ASSERT_TRUE(imported);
    EXPECT_EQ((*imported)["name"], "Ä = \"b\" identity=x");
    EXPECT_EQ(choose_identity(other.path, (*imported)["id"].get<std::string>())->identity,
              choose_identity(data, id)->identity);

    // There are two other ways to import an identity: from an exported file that an editor has saved as
    // UTF-16, and from the identity's text alone, without a file.
    std::string text = *read_file(data / "export.ini"), wide = "\xff\xfe";
    // After the byte order mark FF FE, a zero byte behind each character gives little-endian
    // UTF-16, but only for ASCII. The copy therefore starts at the identity line, behind the name
    // with its "Ä".
    for (char c : text.substr(text.find("\nidentity="))) wide += c, wide += '\0';
    ASSERT_TRUE(write_file(data / "wide.ini", wide));
    EXPECT_EQ((*import_identity_file(other.path, data / "wide.ini"))["uniqueId"], (*original)["uniqueId"]);
    // The copied part has no name, so the file's own name without its extension is used.
    EXPECT_EQ((*import_identity_file(other.path, data / "wide.ini"))["name"], "wide");
    auto alone = *export_identity(choose_identity(data, id)->identity);
    EXPECT_EQ((*import_identity_text(other.path, "", alone))["name"], "Importierte Identität");

    EXPECT_EQ(import_identity_text(data, "x", " "), fail("Private Key fehlt"));
    EXPECT_FALSE(import_identity_text(data, "x", "no key"));
    // The rest of the message depends on the system, so only its beginning is compared.
    EXPECT_THAT(import_identity_file(data, data / "none").error().text,
                testing::StartsWith("Datei konnte nicht gelesen werden: "));
    EXPECT_EQ(export_identity_file(data, "none", data / "x"), fail("Identität nicht gefunden"));
    EXPECT_THAT(export_identity_file(data, id, data / "none" / "x").error().text,
                testing::StartsWith("Datei konnte nicht geschrieben werden: "));
}

TEST_F(IdentitiesTest, OnlyABetterKeyOffsetIsKept) {
    auto chosen = choose_identity(data);
    // The same key with an offset that reaches at least level 12.
    auto better = raise_security_level(chosen->identity, 12, {});
    ASSERT_TRUE(store_key_offset(data, chosen->id, *better));
    EXPECT_EQ(choose_identity(data)->identity, *better);
    EXPECT_GE((*active_identity(data))["securityLevel"], 12);
    // Both calls succeed but must change nothing. The first offers the earlier offset, which is no
    // better, and the second an identity with a different key, whose offset would be useless for
    // this one.
    ASSERT_TRUE(store_key_offset(data, chosen->id, chosen->identity));
    ASSERT_TRUE(store_key_offset(data, chosen->id, make_identity()));
    EXPECT_EQ(choose_identity(data)->identity, *better);
}

TEST_F(IdentitiesTest, OldIdentitiesComeOnceWithTheirIds) {
    Identity one = make_identity(), two = make_identity();
    // Old files hold a key in two forms: "old-1" has the key and its offset separately, "old-2"
    // has both in one exported text and no name. The key of "old-3" is unusable, so it is the one
    // skipped.
    Json old{
        {"identities",
         {{{"id", "old-1"}, {"name", "One"}, {"privateKey", one.private_key}, {"keyOffset", one.key_offset}},
          {{"id", "old-2"}, {"privateKey", *export_identity(two)}},
          {{"id", "old-3"}, {"privateKey", "?"}}}}};
    ASSERT_TRUE(write_json_file(data, "old.json", old));
    EXPECT_EQ(import_old_identities(data, data / "old.json"), (Json{{"imported", 2}, {"skipped", 1}}));
    // The second import recognises both identities and skips them together with the unusable one.
    EXPECT_EQ(import_old_identities(data, data / "old.json"), (Json{{"imported", 0}, {"skipped", 3}}));
    // Maps each old id to the id of the stored identity. "old-3" is not in the map, because it was
    // never imported. import_old_bookmarks() takes a map of this shape.
    Json ids = map_old_identity_ids(data, data / "old.json");
    ASSERT_EQ(ids.size(), 2u);
    EXPECT_EQ(choose_identity(data, ids["old-1"].get<std::string>())->identity, one);
    EXPECT_EQ(choose_identity(data, ids["old-2"].get<std::string>())->identity, two);

    EXPECT_EQ(import_old_identities(data, "/none"), fail("Keine Identitäten von Talvori 2 gefunden (/none)"));
    // A file without a list of identities is reported as invalid, which differs from a missing
    // file.
    ASSERT_TRUE(write_file(data / "old.json", "{}"));
    EXPECT_EQ(import_old_identities(data, data / "old.json"),
              fail("Identitätsdatei von Talvori 2 ist ungültig"));
    // Without a file the map is simply empty; this function does not report a failure.
    EXPECT_EQ(map_old_identity_ids(data, "/none"), Json::object());
}

}  // namespace
}  // namespace kq
