#include "base/data_folder.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(DataFolder, WhatLiesInItsPlaceGetsNothing) {
    TemporaryFolder disk;
    fs::path data = disk.path / "data", elsewhere = disk.path / "unplugged";
    fs::create_directory(data);
    std::ofstream(data / "mark") << "this one";
    int told = 0;
    guard_data_folder(data / "", data / "mark", [&] { ++told; }, {});
    auto store = [&] { return update_json_file(data, "list.json", [](Json& list) { list.push_back(1); }); };
    EXPECT_EQ(store(), Json{1});

    fs::rename(data, elsewhere);
    EXPECT_FALSE(store());
    EXPECT_FALSE(write_file(data / "other", "x"));
    EXPECT_FALSE(make_folder(data / "icons"));
    EXPECT_FALSE(fs::exists(data));
    fs::create_directory(data);  // where a disk is mounted
    std::ofstream(data / "mark") << "another one";
    EXPECT_FALSE(store());
    EXPECT_FALSE(fs::exists(data / "list.json"));
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(write_file(disk.path / "elsewhere", "x"));

    fs::remove_all(data);
    fs::rename(elsewhere, data);
    EXPECT_EQ(store(), (Json{1, 1}));
    fs::remove(data / "list.json");
    EXPECT_EQ(store(), Json{1});  // a missing file is yet to be made

    // What keeps folders the same on several computers brings the file of another one, or removes it.
    std::ofstream(data / "mark") << "another one";
    EXPECT_TRUE(store());
    fs::remove(data / "mark");
    EXPECT_TRUE(store());
    EXPECT_EQ(told, 1);
    guard_data_folder({}, {}, {}, {});
}

TEST(DataFolder, AFullDiskIsToldOnceUntilItTakesSomethingAgain) {
    TemporaryFolder disk;
    write_file(disk.path / "mark", "this one").value();
    std::vector<std::string> told;
    guard_data_folder(disk.path, disk.path / "mark", {}, [&](auto& reason) { told.push_back(reason.text); });
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    ::getrlimit(RLIMIT_FSIZE, &usual);
    for (std::size_t times : {1, 2}) {
        const rlimit full{10, usual.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &full);
        for (int presses = 0; presses < 3; ++presses)
            EXPECT_FALSE(write_file(disk.path / "choice", "more than ten letters"));
        ::setrlimit(RLIMIT_FSIZE, &usual);
        EXPECT_EQ(told, std::vector<std::string>(times, "File too large"));
        EXPECT_TRUE(write_file(disk.path / "choice", "more than ten letters"));
    }
    guard_data_folder({}, {}, {}, {});
}

}  // namespace
}  // namespace kq
