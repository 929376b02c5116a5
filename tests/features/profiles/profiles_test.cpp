#include <gmock/gmock.h>
#include <leveldb/db.h>

#include "features/features.h"
#include "features/profiles/old_version.h"
#include "support/test_program.h"

namespace kq {
namespace {

using namespace std::string_literals;

struct ProfilesTest : testing::Test, TestProgram {
    // The variable points to the temporary folder before the profiles are added, so the search for
    // data of the old version does not reach the real user's configuration.
    ProfilesTest() {
        ::setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
        add_profiles(program);
        // Finishes the work queued at the start before a test asks its first question.
        runtime.run_until_idle();
    }
    // The environment belongs to the whole process. Without this, later tests would look in a
    // folder that no longer exists.
    ~ProfilesTest() override { ::unsetenv("XDG_CONFIG_HOME"); }
};

TEST_F(ProfilesTest, TheFirstStartHasAnIdentityToChoose) {
    EXPECT_EQ(ask("identity:list")->size(), 1u);
}

TEST_F(ProfilesTest, PathsComeFromTheRequestOrFromTheUser) {
    std::string id = (*ask("identity:get-active"))["id"];
    // null, since the user has cancelled the dialog
    EXPECT_EQ(ask("identity:export-file", {{"id", id}}), nullptr);
    ASSERT_EQ(desktop.file_dialogs.size(), 1u);
    EXPECT_EQ(desktop.file_dialogs[0],
              (FileDialog{.kind = FileDialog::Kind::save, .window = "main", .start = "Talvori KQ.ini"}));
    desktop.chosen_files = {(folder.path / "x.ini").string()};
    EXPECT_EQ(ask("identity:export-file", {{"id", id}}), (Json{{"ok", true}}));
    EXPECT_EQ(ask("identity:export-file", {{"id", "?"}}), fail("Identität nicht gefunden"));
    // The dialog opens before the id is checked. No name is known for "?", so only the extension
    // is suggested.
    EXPECT_EQ(desktop.file_dialogs[2].start, ".ini");

    // The path comes with the request and is trimmed, so no dialog opens and the count stays at
    // three.
    EXPECT_EQ((*ask("identity:import-file", "  " + (folder.path / "x.ini").string() + " "))["name"],
              "Talvori KQ");
    EXPECT_EQ(desktop.file_dialogs.size(), 3u);
    // A path of spaces counts as none, so the user is asked and the dialog returns x.ini again.
    EXPECT_TRUE(ask("identity:import-file", "  "));
    EXPECT_EQ(desktop.file_dialogs.size(), 4u);
    // The first identity plus two imports of the same file; importing a file twice gives two
    // entries.
    EXPECT_EQ(ask("identity:list")->size(), 3u);
}

TEST_F(ProfilesTest, PayloadsAreTakenAsTextOrObject) {
    std::string id = (*ask("identity:create", "A"))["id"];
    EXPECT_EQ((*ask("identity:set-active", id))["name"], "A");
    EXPECT_EQ((*ask("identity:set-active", {{"id", id}}))["hasPrivateKey"], true);
    // An id that is not text is treated like an unknown one.
    EXPECT_EQ(ask("identity:set-active", {{"id", 5}}), fail("Identität nicht gefunden"));
    // A bare text is not taken as the private key here; the key must be in an object.
    EXPECT_EQ(ask("identity:import", "a bare text"), fail("Private Key fehlt"));
    EXPECT_EQ(ask("bookmarks:save", {{"id", "b"}, {"label", "B"}, {"address", "b"}})->size(), 1u);
    EXPECT_EQ(ask("bookmarks:delete", "b"), Json::array());
}

TEST_F(ProfilesTest, ContactsOfVersionTwoAreReadFromItsWebStorage) {
    EXPECT_EQ(ask("contacts:read-legacy"),
              fail("Keine Daten von Talvori 2 gefunden (" + old_web_storage().string() + ")"));
    // The folder exists now but holds no database, which gives a different message from a missing
    // folder.
    fs::create_directories(old_web_storage());
    EXPECT_THAT(ask("contacts:read-legacy").error().text,
                testing::StartsWith("Daten von Talvori 2 nicht lesbar: "));

    leveldb::Options options;
    options.create_if_missing = true;
    leveldb::DB* opened = nullptr;
    ASSERT_TRUE(leveldb::DB::Open(options, old_web_storage().string(), &opened).ok());
    std::unique_ptr<leveldb::DB> storage(opened);  // keeps the database open, so that it is locked
    storage->Put({}, "VERSION", "1");
    // The key consists of the origin, a zero byte, the byte 1 and the name. The first byte of the
    // value gives its encoding: 0 means UTF-16, so the rest reads ["ä"]. The suffix s keeps the
    // zero bytes, at which an ordinary literal would end.
    storage->Put({}, "_app://talvori\0\1talvori.contacts.v1"s, "\0[\0\"\0\xe4\0\"\0]\0"s);
    // The byte 1 means one byte per character. The text is not JSON, so the answer has null for
    // the defaults and still delivers the contacts.
    storage->Put({}, "_app://talvori\0\1talvori.contacts.defaults.v1"s, "\1no JSON"s);
    EXPECT_EQ(ask("contacts:read-legacy"), (Json{{"contacts", {"ä"}}, {"defaults", nullptr}}));
}

}  // namespace
}  // namespace kq
