#include "features/content/archives.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QByteArray>

#include "support/archives.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// All files in the folder and its subfolders, with their content.
std::map<std::string, std::string> files_in(const fs::path& folder) {
    std::map<std::string, std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (!entry.is_directory()) files[entry.path().lexically_relative(folder)] = *read_file(entry.path());
    return files;
}

struct Archives : testing::Test {
    TemporaryFolder scratch;
    fs::path folder = scratch.path / "unpacked";
};

TEST_F(Archives, ZipAndTarGiveTheirFilesWhateverTheFileIsCalled) {
    std::vector<ArchivedFile> files = {{"pack/"}, {"pack/a.wav", "A"}, {"pack/deep/b.wav", "B"}, {"c", ""}};
    for (auto format : {archive_write_set_format_zip, archive_write_set_format_pax}) {
        ASSERT_TRUE(write_file(scratch.path / "pack.zip", make_archive(files, format)));
        ASSERT_TRUE(unpack_archive(scratch.path / "pack.zip", folder));
        EXPECT_THAT(files_in(folder), ElementsAre(std::pair("c", ""), std::pair("pack/a.wav", "A"),
                                                  std::pair("pack/deep/b.wav", "B")));
        fs::remove_all(folder);
    }
    fs::create_directory(folder);
    EXPECT_FALSE(unpack_archive_bytes(make_archive(files), folder)) << "the folder is there already";
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(Archives, NothingIsWrittenOutsideAndNoLinkIsMade) {
    std::string deep;
    for (int i = 0; i < 40; ++i) deep += "d/";
    std::vector<ArchivedFile> files = {
        {"../evil", "x"},  {"..\\evil", "x"},      {"a/../../evil", "x"},        {"/tmp/kq-evil", "x"},
        {"C:/evil", "x"},  {deep + "evil", "x"},   {std::string(300, 'n'), "x"}, {"out", "", ".."},
        {"out/evil", "x"}, {"a\\..\\b\\good", "y"}};
    for (auto format : {archive_write_set_format_zip, archive_write_set_format_pax}) {
        ASSERT_TRUE(unpack_archive_bytes(make_archive(files, format), folder));
        EXPECT_THAT(files_in(scratch.path),
                    ElementsAre(std::pair("unpacked/b/good", "y"), std::pair("unpacked/out/evil", "x")));
        fs::remove_all(folder);
    }
    EXPECT_FALSE(fs::exists("/tmp/kq-evil"));
}

TEST_F(Archives, WhatMacsAddIsLeftOut) {
    auto archive = make_archive({{"pack/a.wav", "A"}, {"__MACOSX/"}, {"__MACOSX/pack/._a.wav", "their own"}});
    for (ArchiveLimits limits : {ArchiveLimits{}, {.program = true}, {.complete = true}}) {
        ASSERT_TRUE(unpack_archive_bytes(archive, folder, limits));
        EXPECT_THAT(files_in(folder), ElementsAre(std::pair("pack/a.wav", "A")));
        EXPECT_FALSE(fs::exists(folder / "__MACOSX"));
        fs::remove_all(folder);
    }
}

TEST_F(Archives, WhatIsTooLargeOrDamagedLeavesNothingBehind) {
    std::string zeros(100'000, '\0');
    auto bomb = make_archive({{"a", zeros}, {"b", zeros}});
    EXPECT_TRUE(unpack_archive_bytes(bomb, folder, {.size = 200'000}));
    fs::remove_all(folder);
    auto cut = bomb.substr(0, bomb.size() / 2), broken = make_archive({{"a", "some content"}});
    broken[broken.find("some") + 1] ^= 1;
    EXPECT_FALSE(unpack_archive_bytes(bomb, folder, {.size = 199'999}));
    EXPECT_FALSE(unpack_archive_bytes(bomb, folder, {.entries = 1}));
    // The program skips the file "../a", because its path leads out of the target folder. But the content of
    // skipped files counts towards the size limit, too.
    auto tar = make_archive({{"../a", zeros}, {"b", zeros}}, archive_write_set_format_pax);
    EXPECT_FALSE(unpack_archive_bytes(tar, folder, {.size = 199'999}));
    auto folders = make_archive({{"a\\", zeros}, {"b\\", zeros}, {"c", "c"}}, archive_write_set_format_pax);
    EXPECT_FALSE(unpack_archive_bytes(folders, folder, {.size = 199'999}));
    for (std::string_view damaged :
         {std::string_view(cut), std::string_view(broken), std::string_view("<html>"), std::string_view()})
        EXPECT_FALSE(unpack_archive_bytes(damaged, folder)) << damaged.substr(0, 10);
    EXPECT_FALSE(unpack_archive(scratch.path / "missing.zip", folder));
    EXPECT_THAT(files_in(scratch.path), IsEmpty());
    EXPECT_FALSE(fs::exists(folder));
}

// In this archive, a single code repeats 65,533 bytes. Normal ZIP files (Deflate) do not allow that, but
// Deflate64 does.
TEST_F(Archives, ZipReadsDeflate64) {
    auto archive =
        QByteArray::fromHex(
            "504b0304150000000900000021000c28bee90b0000000300010001000000614b4c1ad5ff07a0efff0300504b0102"
            "1500150000000900000021000c28bee90b0000000300010001000000000000000000000000000000000061504b05"
            "0600000000010001002f0000002a0000000000")
            .toStdString();
    ASSERT_TRUE(write_file(scratch.path / "a.zip", archive));
    ASSERT_TRUE(unpack_archive(scratch.path / "a.zip", folder));
    EXPECT_THAT(files_in(folder), ElementsAre(std::pair("a", "a" + std::string(65'534, 'b') + "abbb")));
    fs::remove_all(folder);
    EXPECT_TRUE(unpack_archive_bytes(archive, folder, {.size = 65'539}));
    fs::remove_all(folder);
    EXPECT_FALSE(unpack_archive_bytes(archive, folder, {.size = 65'538}));
    archive[33] ^= 8;  // changes a bit in the compressed data, so that the first letter is damaged
    EXPECT_FALSE(unpack_archive_bytes(archive, folder));
    EXPECT_FALSE(fs::exists(folder));
}

TEST_F(Archives, NamesAreUtf8OrOfTheFirstPcs) {
    auto marked = make_archive({{"\xc3\xb6.wav"}});  // the letter "ö" in UTF-8
    for (std::string_view signature : {"PK\x03\x04", "PK\x01\x02"})
        marked[marked.find(signature) + (signature[2] == 3 ? 7 : 9)] |= 8;
    for (const auto& archive : {marked, make_archive({{"\xc3\xb6.wav"}}), make_archive({{"\x94.wav"}})}) {
        ASSERT_TRUE(unpack_archive_bytes(archive, folder));
        EXPECT_THAT(files_in(folder), ElementsAre(std::pair("ö.wav", "")));
        fs::remove_all(folder);
    }
}

}  // namespace
}  // namespace kq
