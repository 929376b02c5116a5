#include "platform/desktop_entry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/temporary_folder.h"

namespace kq {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(RegisterProgram, claims_its_links_and_leaves_the_users_choices_alone) {
    TemporaryFolder folder;
    setenv("XDG_DATA_HOME", (folder.path / "data").c_str(), 1);
    setenv("XDG_CONFIG_HOME", folder.path.c_str(), 1);
    ASSERT_TRUE(write_file(
        folder.path / "mimeapps.list",
        "[Default Applications]\nx-scheme-handler/b=other.desktop\n\n[Added Associations]\na/b=c;"));

    for (int start = 0; start < 2; ++start)
        ASSERT_TRUE(
            register_program("/opt/my $100% \"kq\"/talvori-kq", {{48, "small"}, {128, "png"}}, {"a", "b"}));

    auto entry = read_file(folder.path / "data/applications/com.talvori.kq.desktop");
    ASSERT_TRUE(entry);
    EXPECT_THAT(*entry, HasSubstr(R"(Exec="/opt/my \\$100%% \\"kq\\"/talvori-kq" %u)"));
    EXPECT_THAT(*entry, HasSubstr("MimeType=x-scheme-handler/a;x-scheme-handler/b;"));
    EXPECT_EQ(*read_file(folder.path / "mimeapps.list"),
              "[Default "
              "Applications]\nx-scheme-handler/a=com.talvori.kq.desktop\nx-scheme-handler/b=other.desktop\n\n"
              "[Added Associations]\na/b=c;\n");
    EXPECT_EQ(*read_file(folder.path / "data/icons/hicolor/128x128/apps/com.talvori.kq.png"), "png");
}

}  // namespace
}  // namespace kq
