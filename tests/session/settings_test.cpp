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

    // The settings file has no "hwid". The program adds all missing settings, and keeps the others.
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

// Servers recognize the user by the "hwid" in the settings file. This file may be unreadable when the program
// starts, for example because its disk is not mounted yet. The program must not replace the "hwid" by a new
// one then.
TEST_F(SettingsTest, ThatCannotBeReadAtTheStartAreNotReplaced) {
    // A folder with the name of the settings file makes the file unreadable. Removing the read permission
    // would not be enough, because root can read every file.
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
