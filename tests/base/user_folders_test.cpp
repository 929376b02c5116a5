#include "base/user_folders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/services.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(UserFolders, AreCreatedInPrivate) {
    TemporaryFolder folder;
    ::setenv("TALVORI_KQ_DATA", (folder.path / "deep/er").c_str(), 1);
    EXPECT_EQ(data_dir(), folder.path / "deep/er");
    ::unsetenv("TALVORI_KQ_DATA");
    ::setenv("XDG_DATA_HOME", folder.path.c_str(), 1);
    EXPECT_EQ(data_dir(), folder.path / "Talvori KQ");
    EXPECT_TRUE(fs::is_directory(folder.path / "Talvori KQ/logs"));
    struct stat info{};
    ASSERT_EQ(::stat((folder.path / "Talvori KQ").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0700u);
    ::unsetenv("XDG_DATA_HOME");
}

TEST(UserFolders, EachDataFolderHasItsOwnPlaceAndOnlyInPrivate) {
    TemporaryFolder session, one, two;
    ::setenv("XDG_RUNTIME_DIR", session.path.c_str(), 1);
    EXPECT_EQ(instance_socket_path(one.path).parent_path(), session.path);
    EXPECT_EQ(instance_socket_path(one.path), instance_socket_path(one.path / "."));
    EXPECT_NE(instance_socket_path(one.path), instance_socket_path(two.path));
    fs::permissions(session.path, fs::perms(0755));
    EXPECT_EQ(instance_socket_path(one.path).parent_path(), one.path);
    ::unsetenv("XDG_RUNTIME_DIR");
    EXPECT_EQ(instance_socket_path(one.path).parent_path(), one.path);
}

TEST(Services, WithoutAnAddressAreNotAsked) {
    Services services =
        read_services({{"services", {{"forum", " https://forum.example.org// "}, {"news", 5}}}});
    EXPECT_EQ(service_url(services.forum, "/?login"), "https://forum.example.org/?login");
    EXPECT_FALSE(service_url(services.news, "/news"));
    EXPECT_FALSE(service_url(read_services(nullptr).updates, "/api"));
    constexpr std::string_view of_build =
        R"({"forum": "https://f.example", "reports": "https://r.example/"})";
    services = read_services({{"services", {{"forum", "https://own.example"}, {"reports", " "}}}}, of_build);
    EXPECT_EQ(services.forum, "https://own.example");
    EXPECT_EQ(services.reports, "https://r.example");

    ::setenv("TALVORI_NEWS_TICKER_URL", " http://127.0.0.1:80/// ", 1);
    EXPECT_EQ(read_services({{"services", {{"news", "https://n.example"}}}}).news, "http://127.0.0.1:80");
    ::setenv("TALVORI_NEWS_TICKER_URL", " / ", 1);
    EXPECT_EQ(read_services({{"services", {{"news", "https://n.example"}}}}).news, "https://n.example");
    ::unsetenv("TALVORI_NEWS_TICKER_URL");
}

}  // namespace
}  // namespace kq
