#include "base/data_folder.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(DataFolder, NothingIsWrittenWhenAnotherFolderHasTakenItsPlace) {
    TemporaryFolder disk;
    fs::path data = disk.path / "data", elsewhere = disk.path / "unplugged";
    fs::create_directory(data);
    std::ofstream(data / "mark") << "this one";
    int told = 0;
    guard_data_folder(data / "", data / "mark", [&] { ++told; });
    auto store = [&] { return update_json_file(data, "list.json", [](Json& list) { list.push_back(1); }); };
    EXPECT_EQ(store(), Json{1});

    fs::rename(data, elsewhere);
    EXPECT_FALSE(store());
    EXPECT_FALSE(write_file(data / "other", "x"));
    EXPECT_FALSE(make_folder(data / "icons"));
    EXPECT_FALSE(fs::exists(data));
    // now another folder is in the place of the data folder, like the empty mount point of an unplugged disk
    fs::create_directory(data);
    std::ofstream(data / "mark") << "another one";
    EXPECT_FALSE(store());
    EXPECT_FALSE(write_marker_file(data / "muted"));
    EXPECT_FALSE(fs::exists(data / "list.json") || fs::exists(data / "muted"));
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(write_file(disk.path / "elsewhere", "x"));

    fs::remove_all(data);
    fs::rename(elsewhere, data);
    EXPECT_EQ(store(), (Json{1, 1}));
    fs::remove(data / "list.json");
    // The user has deleted only the file and not the data folder, so the program may create the file again.
    EXPECT_EQ(store(), Json{1});

    // The file "mark" identifies the data folder. Programs that sync folders between computers may delete it,
    // or replace it by the file of another computer. The program must still accept the folder.
    std::ofstream(data / "mark") << "another one";
    EXPECT_TRUE(store());
    fs::remove(data / "mark");
    EXPECT_TRUE(store());
    EXPECT_EQ(told, 1);
    guard_data_folder({}, {}, {});
}

}  // namespace
}  // namespace kq
