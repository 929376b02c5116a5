#include "features/pictures/picture_folder.h"

#include "support/temporary_folder.h"

namespace kq {
namespace {

struct PictureFolderTest : testing::Test {
    TemporaryFolder home;
    const fs::path place = home.path / "icons";
    Runtime runtime{Runtime::Timing::simulated};
    PictureFolder folder{runtime, place, 800'000};

    void keep(std::string name, std::string bytes) {
        runtime.spawn([&]() -> Task<> {
            co_await folder.keep(name, bytes);
            co_return Result<>();
        });
        runtime.run_until_idle();
    }
    std::optional<std::string> read(std::string name) {
        std::optional<std::string> found;
        runtime.spawn([&]() -> Task<> {
            found = co_await folder.read(name);
            co_return Result<>();
        });
        runtime.run_until_idle();
        return found;
    }
    std::uint64_t bytes() const {
        std::uint64_t sum = 0;
        for (auto& file : fs::directory_iterator(place)) sum += file.file_size();
        return sum;
    }
    void let_a_day_pass() const {
        for (auto& file : fs::directory_iterator(place))
            fs::last_write_time(file, file.last_write_time() - std::chrono::hours(24));
    }
};

TEST_F(PictureFolderTest, GivesBackWhatItKeeps) {
    EXPECT_FALSE(read("a"));
    keep("a", "bytes");
    EXPECT_EQ(read("a"), "bytes");
    write_file(place / "a", "").value();
    EXPECT_FALSE(read("a"));
}

TEST_F(PictureFolderTest, WhatWasUnusedLongestGoesFirst) {
    const std::string picture(50'000, 'x');
    write_file(home.path / "left over", picture).value();
    keep("used", picture);
    // a temporary file of a process that was killed
    fs::copy_file(home.path / "left over", place / "b.new-1-1");
    for (int i = 0; i < 100; ++i) {
        keep(std::to_string(i), picture);
        let_a_day_pass();
        EXPECT_TRUE(read("used")) << i;
        EXPECT_LE(bytes(), 800'000u);
    }
    EXPECT_TRUE(read("99"));
    EXPECT_FALSE(read("50"));
    EXPECT_FALSE(fs::exists(place / "b.new-1-1"));
}

}  // namespace
}  // namespace kq
