#include "session/settings.h"

#include <gmock/gmock.h>

#include "support/full_disk.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

struct SettingsTest : testing::Test {
    TemporaryFolder folder;
    Runtime runtime{Runtime::Timing::simulated};

    Json stored() const { return read_json_file(folder.path, "settings.json"); }
};

TEST_F(SettingsTest, AreCreatedOnceAndNeverReset) {
    Settings first(runtime, folder.path);
    EXPECT_THAT(text_at(first.all(), "hwid"), testing::MatchesRegex("[0-9a-f]{32},[0-9a-f]{32}"));
    EXPECT_EQ(update_channel(first), "beta");
    runtime.run_until_idle();
    EXPECT_EQ(stored(), first.all());
    EXPECT_EQ(Settings(runtime, folder.path).all(), first.all());

    // The file lacks "hwid". The program adds all missing settings, and does not change the others.
    write_json_file(folder.path, "settings.json", {{"quitMessage", "Bye"}, {"updateChannel", "stable"}})
        .value();
    Settings completed(runtime, folder.path);
    runtime.run_until_idle();
    EXPECT_EQ(stored()["quitMessage"], "Bye");
    EXPECT_EQ(update_channel(completed), "stable");
    EXPECT_EQ(stored(), completed.all());
}

TEST_F(SettingsTest, CountAtOnceAndLeaveWhatOthersWriteIntoTheFile) {
    write_json_file(folder.path, "settings.json", {{"hwid", "a,b"}, {"quitMessage", "Bye"}}).value();
    Settings settings(runtime, folder.path);
    write_json_file(folder.path, "settings.json", {{"hwid", "a,b"}, {"services", {{"news", "x"}}}}).value();
    {
        FullDisk disk;
        settings.set("quitMessage", "See you");
        settings.set("updateChannel", "stable");
        EXPECT_EQ(settings.all()["quitMessage"], "See you");
        runtime.run_for(seconds(1));
        EXPECT_FALSE(stored().contains("quitMessage"));
    }
    runtime.run_until_idle();
    EXPECT_EQ(stored(), (Json{{"hwid", "a,b"},
                              {"services", {{"news", "x"}}},
                              {"quitMessage", "See you"},
                              {"updateChannel", "stable"}}));
}

// Servers recognize the user by the "hwid" in the settings file. If the disk with this file is mounted late,
// the program must not replace the "hwid" by a new one.
TEST_F(SettingsTest, ThatCannotBeReadAtTheStartAreNotReplaced) {
    // Make the settings file unreadable: a folder has its name. Without read permission, the file would still
    // be readable for root.
    fs::create_directory(folder.path / "settings.json");
    Settings settings(runtime, folder.path);
    EXPECT_EQ(update_channel(settings), "beta");
    settings.set("quitMessage", "Bye");
    runtime.run_for(seconds(1));
    fs::remove(folder.path / "settings.json");
    write_json_file(folder.path, "settings.json", {{"hwid", "a,b"}}).value();
    runtime.run_until_idle();
    EXPECT_EQ(stored(), (Json{{"hwid", "a,b"}, {"quitMessage", "Bye"}}));
}

}  // namespace
}  // namespace kq
