/*
 * Checks how icon bytes become a data URL or an error, which names an icon has on the server and
 * on disk, and how the icon memory forgets. The first tests call free functions. The memory tests
 * drive the cache directly and pass the time in as an argument, so their results don't depend on
 * how fast they run.
 */
#include "features/icons/icon_cache.h"

#include "base/text.h"

namespace kq {
namespace {

using namespace std::string_view_literals;
using testing::ElementsAre;

TEST(Icon, IsAPictureByItsFirstBytes) {
    const std::string four = "\x89PNG";
    // The short cases mark how many bytes each check needs: a PNG passes with 8 bytes and fails
    // with 7, and a WebP needs all 12.
    for (auto [bytes, type] : {std::pair(four + "1234", "image/png"),
                               {four + "123", ""},
                               {"\xFF\xD8\xFF", "image/jpeg"},
                               {"GIF89a", "image/gif"},
                               {"GIF8", ""},
                               {"RIFF1234WEBP", "image/webp"},
                               {"RIFF1234WEB", ""},
                               {"<svg/>", ""},
                               {"", ""}}) {
        auto wanted =
            std::string(type).empty()
                ? no_icon("Unbekanntes Icon-Format")
                : Icon{Icon::Status::loaded, "data:" + std::string(type) + ";base64," + base64(bytes)};
        EXPECT_EQ(icon_of_bytes(bytes), wanted) << bytes;
    }
}

// Each format keeps its size elsewhere. The second GIF has a canvas of 1 x 1 but a frame of 16,000
// x 16,000. VP8X stores each side less one, so the bytes 7f 3e (0x3E7F) mean 16,000. The suffix sv
// keeps the zero bytes, at which a plain C string would end.
TEST(Icon, IsNeverDrawnWhenItWouldFillTheMemory) {
    // Decompression bombs: tiny files whose pictures have at least 16,000 x 16,000 pixels.
    for (
        auto bomb :
        {"\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\xea\x60\0\0\xea\x60\x01\0\0\0\0\xa8\xa9\x48\xef\0\0\x01\0IDAT"sv,
         "GIF89a\x80\x3e\x80\x3e\0\0\0,\0\0\0\0\1\0\1\0\0\2\2\x44\1\0;"sv,
         "GIF89a\1\0\1\0\x80\0\0\0\0\0\xff\xff\xff!\xf9\4\0\0\0\0\0,\0\0\0\0\x80\x3e\x80\x3e\0\2\2\x44\1\0;"sv,
         "RIFF\x1a\0\0\0WEBPVP8X\x0a\0\0\0\2\0\0\0\x7f\x3e\0\x7f\x3e\0"sv,
         // This picture has fewer pixels than the others. But it is animated, and animated pictures have a
         // lower limit.
         "RIFF\x1a\0\0\0WEBPVP8X\x0a\0\0\0\2\0\0\0\xf0\x0a\0\xf0\x0a\0"sv,
         "RIFF\x14\0\0\0WEBPVP8L\7\0\0\0\x2f\xfe\xff\xff\x0f\0\0"sv,
         "RIFF\x16\0\0\0WEBPVP8 \x0a\0\0\0\x10\0\0\x9d\1\x2a\x80\x3e\x80\x3e"sv}) {
        auto icon = icon_of_bytes(std::string(bomb));
        EXPECT_EQ(icon.status, Icon::Status::error) << icon.url;
    }
}

TEST(Icon, LiesUnderOneOrTwoNames) {
    EXPECT_THAT(icon_paths(1234), ElementsAre("/icon_1234"));
    // -5 and 4294967291 (2^32 - 5) are the same 32-bit id, so such an id has a signed name as
    // well.
    EXPECT_THAT(icon_paths(icon_id(-5)), ElementsAre("/icon_4294967291", "/icon_-5"));
    EXPECT_EQ(icon_file_name({"a+b/c=", 1234}), "v2-a_b_c_-1234.bin");
    // The id is the CRC-32 of the bytes; this is the standard check value.
    EXPECT_EQ(icon_id_of_bytes("123456789"), 0xCBF43926);
}

TEST(IconCache, ForgetsWhatWasUnusedLongest) {
    IconCache memory(100'000);
    auto large = [](char letter) { return Icon{Icon::Status::loaded, std::string(30'000, letter)}; };
    for (char letter : {'a', 'b', 'c'}) memory.remember({"server", IconId(letter)}, large(letter));
    // This lookup counts as use. At 'd' the four icons would need 120,000 bytes, so 'b', now
    // unused longest, has to go.
    EXPECT_TRUE(memory.find({"server", 'a'}));
    memory.remember({"server", 'd'}, large('d'));
    // The same key again replaces the icon and its size. If both counted, 'c' would be dropped
    // too.
    memory.remember({"server", 'd'}, large('e'));
    std::string known;
    for (char letter : {'a', 'b', 'c', 'd'})
        if (auto icon = memory.find({"server", IconId(letter)})) known += icon->url.front();
    EXPECT_EQ(known, "ace");
}

TEST(IconCache, ForgetsTheFailuresOfOneServerOnly) {
    IconCache memory;
    const Time now = Time() + seconds(100);
    for (auto server : {"one", "one-", "two"}) {
        memory.remember({server, 2000}, no_icon("why"));
        memory.remember({server, 2001}, {Icon::Status::loaded, "url"});
    }
    memory.hold_back({"one", 2002}, now + seconds(8));
    memory.hold_back({"one", 2003}, now + seconds(1));
    memory.forget_failures("one", now + seconds(2));
    EXPECT_FALSE(memory.find({"one", 2000}));
    EXPECT_TRUE(memory.find({"one", 2001}));
    EXPECT_TRUE(memory.find({"one-", 2000}));
    EXPECT_TRUE(memory.find({"two", 2000}));
    auto held = [&](IconId id) {
        int time = 0;
        while (memory.is_held_back({"one", id}, now + seconds(time))) ++time;
        return time;
    };
    // A forgotten failure is held back until the given time, here 2 seconds. A longer wait stays
    // (8) and a shorter one is raised (1 becomes 2).
    EXPECT_EQ(held(2000), 2);
    EXPECT_EQ(held(2001), 0);
    EXPECT_EQ(held(2002), 8);
    EXPECT_EQ(held(2003), 2);
}

}  // namespace
}  // namespace kq
