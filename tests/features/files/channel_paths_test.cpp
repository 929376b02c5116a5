#include "features/files/channel_paths.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace kq {
namespace {

TEST(ChannelPaths, AreSplitAsServersKnowThem) {
    const struct {
        const char *base, *name;
        ChannelPath path;
        std::vector<std::string> forms;
    } cases[] = {
        {" \\docs\\\\sub/ ",
         " a.txt ",
         {"/docs/sub", " a.txt ", "/docs/sub/ a.txt "},
         {"/docs/sub", "/docs/sub/"}},
        {"/docs", "/b//c.txt", {"/b", "c.txt", "/b/c.txt"}, {"/b", "/b/"}},
        {"docs", "", {"/", "docs", "/docs"}, {"/"}},
        {"/docs", "a\\b", {"/docs", "a\\b", "/docs/a\\b"}, {"/docs", "/docs/"}},
        {"", "/docs/a\\b", {"/docs", "a\\b", "/docs/a\\b"}, {"/docs", "/docs/"}},
        {"/docs ", "a", {"/docs ", "a", "/docs /a"}, {"/docs ", "/docs /"}},
        {"/a/", "", {"/a", "", "/a/"}, {"/a", "/a/"}},
        {"", "", {"/", "", "/"}, {"/"}},
        {"/", "icon_7", {"", "/icon_7", "/icon_7"}, {""}},
        {"/", "ICON_-5", {"", "/ICON_-5", "/ICON_-5"}, {""}},
        {"/docs", "icon_7", {"/docs", "icon_7", "/docs/icon_7"}, {"/docs", "/docs/"}},
        {"/", "icon_7x", {"/", "icon_7x", "/icon_7x"}, {"/"}},
        {"/", "avatar_", {"", "/avatar_", "/avatar_"}, {""}},
        {"/", "Avatar", {"", "/Avatar", "/Avatar"}, {""}},
    };
    for (auto& [base, name, path, forms] : cases) {
        auto found = resolve_channel_file_path(0, base, name);
        EXPECT_EQ(found, path) << base << " | " << name << " -> " << found.dir << " | " << found.name;
        EXPECT_EQ(transfer_path_forms(found), forms) << base << " | " << name;
    }
    EXPECT_EQ(resolve_channel_file_path(5, "/", "Avatar").dir, "/");
}

TEST(ChannelPaths, KnowNamesOfIconsAvatarsAndLocalFiles) {
    for (auto [name, icon] : {std::pair("/icon_123", std::optional<std::int64_t>(123)),
                              {"ICON_-5", -5},
                              {"icon_+5", {}},
                              {"icon_", {}},
                              {"ico", {}},
                              {"icon_12.png", {}},
                              {"icon_99999999999999999999", {}}})
        EXPECT_EQ(parse_icon_file_name(name), icon) << name;
    EXPECT_EQ(avatar_key_from_uid(" AB_-= "), "aabppo");
    EXPECT_EQ(avatar_key_from_uid("AB/+"), "aabppo");
    EXPECT_EQ(avatar_key_from_uid("!?"), std::nullopt);
    EXPECT_EQ(local_file_name("C:\\music\\song.ogg"), "song.ogg");
    EXPECT_EQ(local_file_name("/music/folder//"), "folder");
}

}  // namespace
}  // namespace kq
