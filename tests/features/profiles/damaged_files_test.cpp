/*
 * Checks what the program saves from JSON files that were cut off or hold values of a wrong type,
 * and what it tells the pages about them. A test first damages files in its folder and then calls
 * told(), which returns each damaged file's name with the number of rescued entries. Only
 * afterwards does it read the files with the normal functions, which must then find the rescued
 * content.
 */
#include "features/profiles/damaged_files.h"

#include <gtest/gtest.h>

#include <fstream>

#include "features/profiles/bookmarks.h"
#include "features/profiles/identities.h"
#include "support/test_program.h"
#include "voice/voice_settings.h"

namespace kq {
namespace {

struct DamagedFilesTest : testing::Test, TestProgram {
    // Damages a file, as if the computer had crashed while the program wrote it. Searches for the last place
    // where the file contains the text `until`, and cuts the file off there. Then appends `then`, which
    // stands for old data from the disk.
    void damage(const char* name, std::string_view until, std::string_view then = "") {
        std::string text = *read_file(folder.path / name);
        // If the text were missing, substr(0, npos) would return everything and the file would
        // stay whole, so the test would check nothing.
        ASSERT_NE(text.rfind(until), text.npos);
        // The old content must be in `text` before this line, since opening the stream empties the
        // file. The temporary stream closes at the end of the statement, so the new content is on
        // disk when the function returns.
        std::ofstream(folder.path / name) << text.substr(0, text.rfind(until)) << then;
    }
    // Adds the request handler to the router and asks it. Tests call this once, after the damage;
    // a second question goes straight to ask().
    Json told() {
        add_damaged_files_request(router, folder.path);
        return (*ask("app:take-damaged-files"))["files"];
    }
};

TEST_F(DamagedFilesTest, EntriesBeforeTheDamageAreRescuedAndTheUserIsTold) {
    const Json first = *active_identity(folder.path);
    (void)create_identity(folder.path, "second");
    // The last private key belongs to the second identity, so the cut leaves only the first one
    // complete.
    damage("identities.json", "\"privateKey\"");
    (void)save_bookmark(folder.path, {{"label", "A"}, {"address", "a.example"}});
    (void)save_bookmark(folder.path, {{"label", "B"}, {"address", "b.example"}});
    // Only the closing bracket is lost, so both entries survive. The length 3 is given explicitly,
    // because a string_view made from the literal alone would end at its first zero byte.
    damage("bookmarks.json", "]", std::string_view("\0\0\0", 3));
    // The comma inside "a,b" must not be taken for the end of an entry. `nicknames` has no value
    // and is lost.
    std::ofstream(folder.path / "settings.json") << R"({"hwid": "a,b", "nicknames": )";
    // The second key breaks off inside its string. It is dropped, because a shortened key would be
    // a wrong key.
    std::ofstream(folder.path / "known-servers.json") << R"({"a.example": "a2V5", "b.example": "a2)";

    EXPECT_EQ(told(), Json::parse(R"([{"name": "identities.json", "rescued": 1},
                                      {"name": "bookmarks.json", "rescued": 2},
                                      {"name": "settings.json", "rescued": 1},
                                      {"name": "known-servers.json", "rescued": 1}])"));
    // The second request gets an empty list, because pages get the names of the damaged files only once.
    EXPECT_EQ((*ask("app:take-damaged-files"))["files"], Json::array());
    EXPECT_EQ(*active_identity(folder.path), first);
    EXPECT_EQ(list_bookmarks(folder.path).size(), 2u);
    EXPECT_EQ(read_json_file(folder.path, "settings.json"), (Json{{"hwid", "a,b"}}));
    EXPECT_EQ(read_json_file(folder.path, "known-servers.json"), (Json{{"a.example", "a2V5"}}));
    // Four repaired files and four damaged originals make eight.
    auto files = std::distance(fs::directory_iterator(folder.path), fs::directory_iterator());
    EXPECT_EQ(files, 8);  // the folder still contains the damaged files
}

TEST_F(DamagedFilesTest, DamagedSoundSettingsAreReportedAndOpenNoMicrophone) {
    std::ofstream(folder.path / "known-server-ids.json") << R"({"home": "a2V5", "other": )";
    // This JSON is complete, but `masterVolume` should not be text. The other two members are
    // counted as rescued.
    std::ofstream(folder.path / "audio-device-prefs.json")
        << R"({"inputDeviceName": "Headset", "pushToTalk": false, "masterVolume": "loud"})";
    // The only member is an unfinished object, so nothing is rescued and the file is gone
    // afterwards.
    std::ofstream(folder.path / "forum.json") << R"({"forumData": {"userid": 7)";
    EXPECT_EQ(told(), Json::parse(R"([{"name": "known-server-ids.json", "rescued": 1},
                                      {"name": "audio-device-prefs.json", "rescued": 2},
                                      {"name": "forum.json", "rescued": 0}])"));
    auto sound = load_voice_settings(folder.path);
    EXPECT_EQ(sound.input_device_name, "Headset");
    // The file says false, yet push-to-talk is on after the damage. Otherwise the microphone could
    // transmit without a key being pressed.
    EXPECT_TRUE(sound.push_to_talk);
    EXPECT_FALSE(fs::exists(folder.path / "forum.json")) << "half a login is none";
}

TEST_F(DamagedFilesTest, EndlesslyNestedJsonDoesNotEndTheStart) {
    // A parser that calls itself for every bracket could exhaust the stack at this depth. The
    // complete member in front must still be rescued.
    std::ofstream(folder.path / "settings.json") << R"({"hwid": "a,b", "x": )" << std::string(60'000, '[');
    EXPECT_EQ(told()[0]["name"], "settings.json");
    EXPECT_EQ(read_json_file(folder.path, "settings.json")["hwid"], "a,b");
}

TEST_F(DamagedFilesTest, AnEmptyFileLeavesNothingAndAGoodOneIsLeftAlone) {
    std::ofstream(folder.path / "identities.json").flush();
    (void)save_bookmark(folder.path, {{"label", "A"}, {"address", "a.example"}});
    // The empty file is reported with nothing rescued, and the intact bookmarks file is not
    // mentioned. Asking for the active identity then creates a new one.
    EXPECT_EQ(told(), Json::parse(R"([{"name": "identities.json", "rescued": 0}])"));
    EXPECT_TRUE(active_identity(folder.path));
}

TEST_F(DamagedFilesTest, IdentitiesOfAWrongTypeAreDamageToo) {
    const Json first = *active_identity(folder.path);
    Json document = read_json_file(folder.path, "identities.json");
    // The document remains valid JSON, but a number cannot be a private key, so only the first
    // identity counts as rescued.
    document["identities"].push_back({{"id", "second"}, {"privateKey", 7}});
    ASSERT_TRUE(write_json_file(folder.path, "identities.json", document));
    EXPECT_EQ(told(), Json::parse(R"([{"name": "identities.json", "rescued": 1}])"));
    EXPECT_EQ(*active_identity(folder.path), first);
}

}  // namespace
}  // namespace kq
