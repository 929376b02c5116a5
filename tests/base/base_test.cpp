#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <fstream>
#include <set>
#include <thread>

#include "base/clean_text.h"
#include "base/files.h"
#include "base/folder_size.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/web_address.h"
#include "support/temporary_folder.h"

namespace kq {
namespace {

TEST(Json, ReadersTakeWrongKindsAsAbsent) {
    auto value = *parse_json(R"({"text":"a","int":-3,"real":2.5,"huge":18446744073709551615,"flag":true,
                                 "list":[1,-2,"x",3.0,4],"nothing":null})");
    EXPECT_EQ(text_at(value, "text"), "a");
    EXPECT_EQ(text_at(value, "int"), "");
    EXPECT_EQ(integer_at(value, "int"), -3);
    EXPECT_EQ(integer_at(value, "real"), std::nullopt);
    EXPECT_EQ(integer_at(value, "huge"), std::nullopt);
    EXPECT_EQ(integers_at(value, "list"), (std::vector<std::int64_t>{1, 4}));
    EXPECT_FALSE(flag_at(value, "int"));
    EXPECT_TRUE(flag_at(value, "nothing", true));
    EXPECT_EQ(text_at(Json::array({1}), "text"), "");
}

TEST(Json, DeepNestingAndBrokenTextAreErrors) {
    EXPECT_TRUE(parse_json(std::string(128, '[') + std::string(128, ']')));
    EXPECT_FALSE(parse_json(std::string(129, '[') + std::string(129, ']')));
    EXPECT_FALSE(parse_json(std::string(1'000'000, '[')));
    EXPECT_FALSE(parse_json("{} x"));
    EXPECT_EQ(json_text(Json("a\xff")), "\"a\xef\xbf\xbd\"");
}

TEST(Text, TrimsUnicodeSpaceAndCutsBetweenCharacters) {
    EXPECT_EQ(trim("\xc2\xa0 \t\xe2\x80\x83 a b \xe3\x80\x80\n"), "a b");
    EXPECT_EQ(trim("  \xc2\x85 "), "");
    EXPECT_EQ(lower("ÄÖ ẞ İ"), "äö ß i̇");
    EXPECT_EQ(first_characters("äöü", 2), "äö");
    EXPECT_EQ(split("a,,b", ','), (std::vector<std::string_view>{"a", "", "b"}));
    EXPECT_EQ(percent_encode("ä b!/"), "%C3%A4%20b!%2F");
    EXPECT_EQ(percent_decode(percent_encode("ä b!/")), "ä b!/");
}

TEST(Text, NamesOfPeopleHaveNoInvisibleCharacters) {
    for (auto name : {"An\u00adna", "\u3164Anna", "Anna\U000e0041", "An\u200dna", "An\u200cna", "Anna \u2800",
                      "\u200eAnna", "Anna\ufe0f", "\u00a0Anna"})
        EXPECT_EQ(person_name(name), "Anna");
    EXPECT_EQ(person_name("Anna \u00a0 \u3164 B"), "Anna B");
    for (auto name : {"می\u200cخواهم", "क्\u200dष", "👩\u200d👩\u200d👧", "❤\ufe0f", "👩🏽\u200d🚀",
                      "1\ufe0f\u20e3", "🏴\U000e0067\U000e0062\U000e0073\U000e0063\U000e0074\U000e007f"})
        EXPECT_EQ(person_name(name), name);
    EXPECT_EQ(clean_property("channel_name", "a\u00adb"), "a\u00adb");
}

TEST(Text, StackedAccentsCannotCoverOtherLines) {
    std::string tower = "Z", four = "Z\u0301\u0302\u0303\u0330", hebrew = "שָּׁ֑";
    for (int i = 0; i < 50; ++i) tower += "\u0301\u0302\u0303\u0330";
    EXPECT_EQ(clean_line(tower + tower), four + four);
    EXPECT_EQ(clean_line(hebrew), hebrew);
}

TEST(Text, StripsTheTagsItKnows) {
    for (auto [marked, plain] : {std::pair("[B]a[/B] [color=red]b[/color] [foo]c", "a b [foo]c"),
                                 {"[url=https://x]word[/url] [img]y[/img]", "word y"},
                                 {"[] [ [b] end", "[] [  end"},
                                 {"[[b]x", "[x"},
                                 {"lone [b", "lone [b"}})
        EXPECT_EQ(strip_bbcode(marked), plain);
    std::string brackets(300'000, '[');
    // `strip_bbcode` must be fast even for a text with this many brackets. With a slow algorithm, this test
    // would hang.
    EXPECT_EQ(strip_bbcode(brackets + "]").size(), brackets.size() + 1);
}

TEST(Text, WhatIsNoUtf8IsReplaced) {
    EXPECT_EQ(valid_text("Gr\u00fc\u00dfe \U0001f600"), "Gr\u00fc\u00dfe \U0001f600");
    EXPECT_EQ(valid_text("a\xff\xfe"
                         "b"),
              "a\ufffd\ufffdb");
    // Half of a surrogate pair is not a valid character, and pages cannot use it in a URL.
    auto half = valid_text("a\xed\xa0\xbd");
    EXPECT_EQ(half.substr(0, 4), "a\ufffd");
}

TEST(WebAddress, TellsNearMachinesFromTheInternet) {
    for (auto near : {"127.0.0.1", "0.0.0.0", "::1", "::", "::ffff:127.0.0.1", "localhost", "", "1"})
        EXPECT_EQ(reach_of(near), Reach::this_computer) << near;
    for (auto home :
         {"10.1.2.3", "172.31.0.1", "192.168.178.1", "169.254.1.1", "100.127.0.1", "224.0.0.251", "fe80::1",
          "fd00::1", "ff02::fb", "::ffff:192.168.0.1", "64:ff9b::192.168.0.1", "2002:c0a8:1::"})
        EXPECT_EQ(reach_of(home), Reach::own_network) << home;
    for (auto far : {"172.32.0.1", "11.0.0.1", "100.128.0.1", "223.255.255.255", "198.18.0.1", "2a00:1450::1",
                     "::ffff:8.8.8.8"})
        EXPECT_EQ(reach_of(far), Reach::internet) << far;
}

TEST(WebAddress, TellsWhatReachesAProgramOnThisComputer) {
    for (auto inside : {"http://localhost/", "https://a.LOCALHOST./x", "ws://127.1.2.3:99/", "wss://[::1]/",
                        "http://0.0.0.0:8080/", "http://[::ffff:127.0.0.1]/", "http://IP6-localhost.:80/",
                        "http://x%21.localhost/", "file:///etc/passwd", "http:", ""})
        EXPECT_TRUE(reaches_this_computer(inside)) << inside;
    for (auto outside : {"https://example.org/", "wss://example.org:99/", "http://192.168.1.1/",
                         "data:", "blob:", "data:text/html,http://localhost/", "about:blank"})
        EXPECT_FALSE(reaches_this_computer(outside)) << outside;
}

TEST(WebAddress, IsOnTheWebWithAHostAlone) {
    for (auto there : {"https://example.org", " HTTP://[::1]:80/x ", "http://münchen.example/?q"})
        EXPECT_TRUE(is_web_address(there)) << there;
    for (auto elsewhere : {"", "example.org", "//example.org/", "ftp://example.org/", "http:", "https:///x",
                           "http://a:99999/"})
        EXPECT_FALSE(is_web_address(elsewhere)) << elsewhere;
}

TEST(WebAddress, EndlessHostsAreRefused) {
    std::string accents;
    for (int i = 0; i < 100'000; ++i) accents += i % 2 ? "\u0323" : "\u0301";  // takes Qt minutes
    EXPECT_EQ(outside_web_address("https://a" + accents), std::nullopt);
    EXPECT_EQ(outside_web_address("https://a" + accents.substr(0, 6000)), std::nullopt);
    EXPECT_EQ(local_page_address("http://" + accents + "@localhost/"), std::nullopt);
    EXPECT_TRUE(outside_web_address("https://example.org/" + accents.substr(0, 2000)));
    EXPECT_TRUE(has_endless_host("//" + accents) && has_endless_host("foo://" + accents + "/x"));
    EXPECT_FALSE(has_endless_host("data:text/plain,//" + accents));
}

TEST(Numbers, IntegersAreWholeTextsAndConversionsSaturate) {
    EXPECT_EQ(parse_integer("+7"), 7);
    EXPECT_EQ(parse_integer("-9223372036854775808"), INT64_MIN);
    for (auto bad : {"", "-", "+-1", " 1", "1 ", "0x1", "9223372036854775808"})
        EXPECT_FALSE(parse_integer(bad)) << bad;
    EXPECT_EQ(saturate<int>(1e300), INT_MAX);
    EXPECT_EQ(saturate<std::uint16_t>(-1), 0);
    EXPECT_EQ(saturate<std::int64_t>(NAN), 0);
    EXPECT_EQ(clamp_finite(double(NAN), 1.0, 2.0), 1.0);
}

TEST(Files, DamagedFileIsKeptAsideAndChangesNeverGetLost) {
    TemporaryFolder folder;
    auto start = [](Json& value) {
        EXPECT_TRUE(value.is_null());
        value["n"] = 0;
    };
    for (auto content : {"{\"key\": ", "[\"no object\"]"}) {
        std::ofstream(folder.path / "a.json") << content;
        ASSERT_TRUE(update_json_file(folder.path, "a.json", start,
                                     [](const Json& value) { return value.is_object(); }));
    }
    int damaged = 0;
    for (auto& entry : fs::directory_iterator(folder.path))
        damaged += entry.path().filename().string().starts_with("a.json.damaged-");
    EXPECT_EQ(damaged, 2);

    // If the disk is full, a damaged file must stay in its place. If it were moved, the program would think
    // that there are no settings yet.
    std::ofstream(folder.path / "full.json") << "{\"key\": ";
    auto handler = ::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    ::getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit none{0, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_FALSE(update_json_file(folder.path, "full.json", start));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    ::signal(SIGXFSZ, handler);
    EXPECT_EQ(read_file(folder.path / "full.json"), "{\"key\": ");

    std::vector<std::jthread> writers;
    for (int writer = 0; writer < 4; ++writer)
        writers.emplace_back([&] {
            for (int i = 0; i < 25; ++i)
                ASSERT_TRUE(update_json_file(folder.path, "a.json",
                                             [](Json& value) { value["n"] = value["n"].get<int>() + 1; }));
        });
    writers.clear();
    EXPECT_EQ(read_json_file(folder.path, "a.json")["n"], 100);
    EXPECT_EQ(fs::status(folder.path / "a.json").permissions(),
              fs::perms::owner_read | fs::perms::owner_write);
}

TEST(Files, TheLargestAreRemovedFirst) {
    TemporaryFolder folder, other;
    ASSERT_TRUE(write_file(other.path / "elsewhere", std::string(900, 'x')));
    fs::create_directories(folder.path / "large" / "inner");
    for (auto [name, size] :
         {std::pair("large/inner/a", 300), {"large/b", 300}, {"file", 500}, {"small", 50}})
        ASSERT_TRUE(write_file(folder.path / name, std::string(std::size_t(size), 'x')));
    fs::create_symlink(other.path, folder.path / "link");
    EXPECT_EQ(bytes_in(folder.path), 1150);
    remove_largest(folder.path, 1150);
    EXPECT_EQ(bytes_in(folder.path), 1150);
    remove_largest(folder.path, 600);
    EXPECT_FALSE(fs::exists(folder.path / "large"));
    EXPECT_EQ(bytes_in(folder.path), 550);
    remove_largest(folder.path, 0);
    EXPECT_TRUE(fs::exists(other.path / "elsewhere"));
}

TEST(Files, WhatIsNoPlainFileOrTooLargeIsRefused) {
    TemporaryFolder folder;
    ASSERT_TRUE(write_file(folder.path / "a", "12345"));
    EXPECT_EQ(read_file(folder.path / "a", 5), "12345");
    EXPECT_FALSE(read_file(folder.path / "a", 4));
    EXPECT_FALSE(read_file(folder.path));
    EXPECT_FALSE(read_file("/dev/zero"));
    EXPECT_FALSE(write_file(folder.path / "missing" / "a", "x"));
}

TEST(Files, ADocumentKeepsItsLinkAndItsRights) {
    TemporaryFolder folder;
    auto rights = [&](const char* name) { return int(fs::status(folder.path / name).permissions()); };
    const mode_t mask = ::umask(022);
    ASSERT_TRUE(write_document(folder.path / "new", "1"));
    ::umask(mask);
    EXPECT_EQ(rights("new"), 0644);
    fs::permissions(folder.path / "new", fs::perms(0640));
    fs::create_symlink("new", folder.path / "link");
    ASSERT_TRUE(write_document(folder.path / "link", "2"));
    EXPECT_TRUE(fs::is_symlink(folder.path / "link"));
    EXPECT_EQ(read_file(folder.path / "new"), "2");
    EXPECT_EQ(rights("new"), 0640);
    EXPECT_FALSE(write_document("/dev/null", "3"));
}

// Root can write to protected files, too, so this test runs as another user.
TEST(Files, AFileThatIsProtectedStays) {
    TemporaryFolder folder;
    fs::permissions(folder.path, fs::perms::all);
    auto file = folder.path / "protected";
    ASSERT_TRUE(write_document(file, "old"));
    fs::permissions(file, fs::perms::owner_read | fs::perms::others_read);
    EXPECT_EXIT(
        {
            constexpr uid_t nobody = 65534;
            if (::geteuid() == 0 && ::setuid(nobody) != 0) std::_Exit(2);
            std::_Exit(write_document(file, "new") ? 1 : 0);
        },
        testing::ExitedWithCode(0), "");
    EXPECT_EQ(read_file(file), "old");
}

TEST(Files, AFileInAReadOnlyFolderIsChangedInPlace) {
    TemporaryFolder folder;
    auto file = folder.path / "shared";
    ASSERT_TRUE(write_document(file, "much older"));
    fs::permissions(file, fs::perms::all);
    fs::permissions(folder.path, fs::perms(0555));
    EXPECT_EXIT(
        {
            constexpr uid_t nobody = 65534;
            if (::geteuid() == 0 && ::setuid(nobody) != 0) std::_Exit(2);
            if (write_document(folder.path / "new", "new")) std::_Exit(3);
            std::signal(SIGXFSZ, SIG_IGN);
            rlimit full{};
            ::getrlimit(RLIMIT_FSIZE, &full);
            full.rlim_cur = 12;
            ::setrlimit(RLIMIT_FSIZE, &full);
            if (write_document(file, "longer than there is room")) std::_Exit(4);
            if (read_file(file) != "much older") std::_Exit(5);
            std::_Exit(write_document(file, "new") ? 0 : 1);
        },
        testing::ExitedWithCode(0), "");
    fs::permissions(folder.path, fs::perms::owner_all);
    EXPECT_EQ(read_file(file), "new");
}

TEST(Files, WhatKilledProcessesLeftIsRemovedAndNothingElse) {
    TemporaryFolder folder;
    const auto own = "a.json.new-" + std::to_string(::getpid()) + "-1";
    for (std::string name : {"a.json", "a.json.new-1-0", "identities.json.new-99999-12", "a.new-x-1"})
        std::ofstream(folder.path / name) << "{}";
    std::ofstream(folder.path / own) << "{}";
    remove_unfinished_files(folder.path);
    std::set<std::string> left;
    for (auto& entry : fs::directory_iterator(folder.path)) left.insert(entry.path().filename());
    EXPECT_EQ(left, (std::set<std::string>{"a.json", "a.new-x-1", own}));
}

}  // namespace
}  // namespace kq
