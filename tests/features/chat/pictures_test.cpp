/*
 * Uploads pictures into the files of a channel and reads them back as data URLs that a page can
 * show. An upload is checked by its bytes, stripped of extra data and stored under a new name; its
 * reply is the reference that a later fetch needs. Fetching and previewing may replace a picture
 * with a smaller one, depending on its pixels, its movement and the requested view. The GIF files
 * for this are built here, so their size in pixels can be chosen freely.
 */
#include "features/chat/pictures.h"

#include "base/text.h"
#include "base/translations.h"
#include "features/pictures/person_on_server.h"
#include "features/pictures/picture_bytes.h"
#include "support/picture_file.h"

namespace kq {
namespace {

using namespace std::string_literals;
using testing::MatchesRegex;

struct ChatPicturesTest : testing::Test, PersonOnServer {
    ChatPicturesTest() {
        // The tests compare German error texts, so the language is set explicitly.
        set_locale("de");
        add_chat_pictures(router, registry, painter_of(program));
        log_in();
    }
    // The bytes must travel as binary JSON, because an upload whose data is a text is refused.
    // `channel` is JSON too, so that a test can pass a number such as -1.
    Result<Json> upload(std::string bytes, Json channel = "ch-1") {
        Json::binary_t data(std::vector<std::uint8_t>(bytes.begin(), bytes.end()));
        return ask("chat:upload-image", {{"data", std::move(data)}, {"channelId", std::move(channel)}});
    }
};

TEST_F(ChatPicturesTest, LieAmongTheFilesOfTheChannel) {
    // These are only the first bytes of such files, which is enough to recognise the format.
    const std::string gif = "GIF89a", jpeg = "\xFF\xD8\xFF";
    auto first = upload(gif).value(), second = upload(jpeg).value();
    EXPECT_THAT(first["name"], MatchesRegex("img-[0-9]{13}-[0-9a-f]{6}\\.gif"));
    EXPECT_THAT(second["name"], MatchesRegex("img-.*\\.jpg"));
    // The name differs with each upload, so it is checked by its pattern and removed before the
    // rest is compared.
    first.erase("name");
    EXPECT_EQ(first, Json({{"cid", 1}, {"path", "/chat-images"}, {"size", 6}}));

    second["cid"] = "1";  // in messages, the channel id is a text and not a number
    EXPECT_EQ(ask("chat:fetch-image", second), "data:image/jpeg;base64," + base64(jpeg));
}

TEST_F(ChatPicturesTest, TellNobodyWhereAPhotoWasTaken) {
    const auto picture = picture_file("JPEG");
    auto photo = picture;
    // Adds an Exif segment behind the first 20 bytes. Its length 0x0F counts the two length bytes,
    // the 6 bytes of "Exif\0\0" and the 7 of "at home". The literal is split because the E would
    // otherwise belong to the hex number, and the `s` suffix keeps the zero bytes.
    photo.insert(20,
                 "\xFF\xE1\0\x0F"
                 "Exif\0\0at home"s);
    // "film" stands behind the end of the picture. Both additions must be gone, so the stored file
    // equals the original again.
    auto sent = upload(photo + "film").value();
    EXPECT_EQ(sent["size"], picture.size());
    EXPECT_EQ(host->files.read(1, "/chat-images/" + text_at(sent, "name")), picture);
    const auto drawing = picture_file("PNG");
    EXPECT_EQ(upload(drawing + "at home").value()["size"], drawing.size());
}

// A GIF of a single colour. The file has only a few kB, even if the picture has millions of pixels.
std::string gif_of(int width, int height) {
    std::string packed;
    std::uint32_t bits = 0;
    int count = 0, bits_each = 3;
    auto add_code = [&](int code) {
        // GIF packs codes from the lowest bit upwards. At most 7 bits wait here when a code of up
        // to 12 bits arrives, so 32 bits are enough.
        bits |= std::uint32_t(code) << count;
        for (count += bits_each; count >= 8; count -= 8, bits >>= 8) packed += char(bits & 0xff);
    };
    // Compresses a picture of a single colour with LZW, like a GIF file. Each code stands for a run of
    // pixels, which is one pixel longer than the previous run: code 0 = one pixel, 6 = two pixels, 7 = three
    // pixels. When the table of codes is full, code 4 clears it, and the runs begin with one pixel again.
    for (int left = width * height, next = 4096; left > 0; ++next) {
        // `next` starts at 4096, so the data begins with a clear code, as it does after each full
        // table.
        if (next > 4095) {
            add_code(4);
            bits_each = 3;
            next = 5;
        }
        // A full run has the code `next`, which the decoder is only just adding to its table. The
        // last run may be shorter and uses an older code. A single pixel must be code 0, because 1
        // + 4 would be the end code 5.
        int pixels = std::min(left, next == 5 ? 1 : next - 4);
        add_code(pixels == 1 ? 0 : pixels + 4);
        left -= pixels;
        // The width grows before the first code that needs it: after code 7, the next one is 8 and
        // takes 4 bits. GIF allows no more than 12.
        if (next + 1 == 1 << bits_each && bits_each < 12) ++bits_each;
    }
    add_code(5);
    if (count > 0) packed += char(bits);

    std::string gif = "GIF89a";
    auto add = [&](int number) { gif += {char(number & 0xff), char(number >> 8)}; };
    add(width), add(height);
    gif += {'\x80', 0, 0, 0, 0, 0, '\xff', '\xff', '\xff', ',', 0, 0, 0, 0};
    add(width), add(height);
    // The 2 is the code size of the pixels, from which the clear code 4, the end code 5 and the
    // first width of 3 bits follow.
    gif += {0, 2};
    for (std::string_view rest = packed; !rest.empty();
         rest.remove_prefix(std::min<std::size_t>(255, rest.size())))
        gif += char(std::min<std::size_t>(255, rest.size())), gif += rest.substr(0, 255);
    return gif + std::string("\0;", 2);
}

TEST_F(ChatPicturesTest, APageIsNeverGivenMorePixelsThanItCanDraw) {
    // Returns 0 if the page gets the file unchanged, otherwise the number of pixels in the picture
    // that replaces it.
    auto shown = [&](const std::string& gif, const char* view) {
        host->files.put(1, "/picture", gif);
        Json answer = ask("chat:fetch-image", {{"cid", 1}, {"name", "picture"}, {"view", view}}).value();
        auto url = answer.get<std::string>();
        if (url == "data:image/gif;base64," + base64(gif)) return std::int64_t(0);
        return pixel_count(from_base64(url.substr(url.find(',') + 1)).value());
    };
    auto usual = gif_of(800, 600), huge = gif_of(7999, 7999), high = gif_of(1, 60'000);
    EXPECT_EQ(shown(usual, "small"), 0);
    // Cuts off the closing semicolon and appends all that follows the header: 13 bytes and a
    // palette of 6, so the frame starts at byte 19.
    const auto moving = usual.substr(0, usual.size() - 1) + usual.substr(19);  // the same frame twice
    EXPECT_EQ(shown(moving, "small"), 586 * 440) << "it may flash, so it stands still until it is clicked";
    EXPECT_EQ(shown(moving, "large"), 0);
    EXPECT_EQ(shown(huge, "file"), 0);
    EXPECT_EQ(shown(huge, ""), 0);
    // The small view is at most 440 pixels high, so 7999 x 7999 becomes 440 x 440, as 800 x 600
    // became 586 x 440 above.
    EXPECT_EQ(shown(huge, "small"), 440 * 440);
    EXPECT_LE(shown(huge, "large"), 16'000'000);
    EXPECT_GT(shown(huge, "large"), 14'000'000);
    EXPECT_EQ(shown(high, "small"), 0) << "long, but nothing to draw";
    auto preview = [&](const std::string& file) {
        return ask("chat:preview-image", {{"data", Json::binary({file.begin(), file.end()})}}).value();
    };
    EXPECT_EQ(preview(usual), "data:image/gif;base64," + base64(usual));
    auto small = preview(huge).get<std::string>();
    EXPECT_EQ(pixel_count(from_base64(small.substr(small.find(',') + 1)).value()), 440 * 440);
    for (auto& file : {gif_of(8001, 8001), "text"s, usual + std::string(8 << 20, 'x')})
        EXPECT_EQ(preview(file), nullptr);
    // If a file ends within its header, it does not count as animated.
    EXPECT_FALSE(is_animated("RIFF\x08\0\0\0WEBPVP8X"s));
    auto png = "\x89PNG\r\n\x1a\n"s;
    // The word IDAT is only the content of a text chunk here, and the real acTL chunk follows. The
    // check must therefore step from chunk to chunk instead of searching the bytes. The next line
    // has it the other way round.
    EXPECT_TRUE(is_animated(png + "\0\0\0\4tEXtIDAT----\0\0\0\0acTL"s)) << "others' words are no pictures";
    EXPECT_FALSE(is_animated(png + "\0\0\0\4tEXtacTL----\0\0\0\0IDAT"s));
}

TEST_F(ChatPicturesTest, NothingElseIsSentOrShown) {
    // The tab is offline, yet the first three uploads fail because of their bytes. So the content
    // is checked before the connection, and only the valid "GIF89a" gets as far as that error.
    tab->session.state = TabState::disconnected;
    for (auto [bytes, reason] : {std::pair(std::string(), "Bild ist leer"),
                                 {std::string((8 << 20) + 1, 'x'), "Bild ist größer als 8 MB"},
                                 {"text", "Kein unterstütztes Bildformat (PNG, JPEG, GIF, WebP)"},
                                 {"GIF89a", "Nicht mit einem Server verbunden"}})
        EXPECT_EQ(upload(bytes).error().text, reason);
    EXPECT_EQ(upload("GIF89a", -1).error().text, "Ungültiger Channel");
    EXPECT_EQ(ask("chat:upload-image", {{"data", "text"}}).error().text, "Kein Bild");
    tab->session.state = TabState::connected;

    for (auto name : {"", "a/b", "a\\b"})
        EXPECT_EQ(ask("chat:fetch-image", {{"cid", 1}, {"name", name}}).error().text, "Ungültige Anfrage");
    EXPECT_EQ(ask("chat:fetch-image", {{"cid", -1}, {"name", "a"}}).error().text, "Ungültige Anfrage");
    host->files.put(1, "/text", "text");
    host->files.put(1, "/huge", "GIF89a" + std::string(8 << 20, 'x'));
    // A file that is no picture, too large or missing gives null and not an error, unlike the
    // malformed requests above.
    for (auto name : {"text", "huge", "missing"})
        EXPECT_EQ(ask("chat:fetch-image", {{"cid", 1}, {"name", name}}), nullptr) << name;
}

}  // namespace
}  // namespace kq
