/*
 * Checks the files that register_program leaves behind: the menu entry, the icon and the default
 * programs for links. The fixture points the XDG folders into a temporary folder, and each test
 * registers more than once, because the program must cope with what an earlier start has left.
 */
#include "platform/desktop_entry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/temporary_folder.h"

namespace kq {
namespace {

using testing::HasSubstr;
using testing::Not;

struct RegisterProgram : testing::Test {
    TemporaryFolder folder;
    const fs::path data = folder.path / "data", entry = "applications/com.talvori.kq.desktop";
    RegisterProgram() {
        setenv("XDG_DATA_HOME", data.c_str(), 1);
        // The user's own folder is listed here too, so the program must not mistake its own entry
        // for one of the system.
        setenv("XDG_DATA_DIRS", (data.string() + ":" + (folder.path / "system").string()).c_str(), 1);
        setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
    }
    ~RegisterProgram() override { unsetenv("XDG_DATA_DIRS"); }
    // The path contains a space, a dollar sign, a percent sign and quotes, each of which needs
    // care in an Exec line.
    bool start() {
        return register_program("/opt/my $100% \"kq\"/talvori-kq", {{48, "small"}, {128, "png"}}).has_value();
    }
};

TEST_F(RegisterProgram, ClaimsItsLinksAndLeavesTheUsersChoicesAlone) {
    ASSERT_TRUE(write_file(folder.path / "mimeapps.list",
                           "[Default Applications]\nx-scheme-handler/tlv2server=other.desktop\n\n[Added "
                           "Associations]\na/b=c;"));
    ASSERT_TRUE(start());
    // The second start must not add anything twice.
    ASSERT_TRUE(start());

    auto text = read_file(data / entry);
    ASSERT_TRUE(text);
    // A percent sign is doubled. The dollar sign and the quotes get two backslashes: one for the
    // quoted argument, and one because the file format itself escapes backslashes.
    EXPECT_THAT(*text, HasSubstr(R"(Exec="/opt/my \\$100%% \\"kq\\"/talvori-kq" %u)"));
    const auto icon = (data / "icons/hicolor/128x128/apps/com.talvori.kq.png").string();
    EXPECT_THAT(*text, HasSubstr("\nIcon=" + icon + "\n"));
    EXPECT_EQ(*read_file(icon), "png");
    // The scheme that already had a program keeps it, and the other section survives.
    EXPECT_EQ(
        *read_file(folder.path / "mimeapps.list"),
        "[Default Applications]\nx-scheme-handler/tkqserver=com.talvori.kq.desktop\n"
        "x-scheme-handler/fnm2server=com.talvori.kq.desktop\n"
        "x-scheme-handler/ostclient=com.talvori.kq.desktop\nx-scheme-handler/tlv2server=other.desktop\n\n"
        "[Added Associations]\na/b=c;\n");
}

TEST_F(RegisterProgram, MakesRoomForTheEntryOfTheSystem) {
    ASSERT_TRUE(start());
    ASSERT_TRUE(fs::exists(data / entry));
    fs::create_directories(folder.path / "system/applications");
    ASSERT_TRUE(write_file(folder.path / "system" / entry, "[Desktop Entry]\n"));
    ASSERT_TRUE(start());
    // The system's entry now suffices, so the user's copy and its icon must go.
    EXPECT_FALSE(fs::exists(data / entry));
    EXPECT_FALSE(fs::exists(data / "icons/hicolor/128x128/apps/com.talvori.kq.png"));
}

}  // namespace
}  // namespace kq
