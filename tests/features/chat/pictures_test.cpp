#include "features/chat/pictures.h"

#include "base/text.h"
#include "base/translations.h"
#include "features/pictures/person_on_server.h"

namespace kq {
namespace {

using testing::MatchesRegex;

struct ChatPicturesTest : testing::Test, PersonOnServer {
    ChatPicturesTest() {
        set_locale("de");
        add_chat_pictures(router, registry);
        log_in();
    }
    Result<Json> upload(std::string bytes, Json channel = "ch-1") {
        Json::binary_t data(std::vector<std::uint8_t>(bytes.begin(), bytes.end()));
        return ask("chat:upload-image", {{"data", std::move(data)}, {"channelId", std::move(channel)}});
    }
};

TEST_F(ChatPicturesTest, LieAmongTheFilesOfTheChannel) {
    const std::string gif = "GIF89a", jpeg = "\xFF\xD8\xFF";
    auto first = upload(gif).value(), second = upload(jpeg).value();
    EXPECT_THAT(first["name"], MatchesRegex("img-[0-9]{13}-[0-9a-f]{6}\\.gif"));
    EXPECT_THAT(second["name"], MatchesRegex("img-.*\\.jpg"));
    first.erase("name");
    EXPECT_EQ(first, Json({{"cid", 1}, {"path", "/chat-images"}, {"size", 6}}));

    second["cid"] = "1";  // as a message names it
    EXPECT_EQ(ask("chat:fetch-image", second), "data:image/jpeg;base64," + base64(jpeg));
}

TEST_F(ChatPicturesTest, NothingElseIsSentOrShown) {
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
    for (auto name : {"text", "huge", "missing"})
        EXPECT_EQ(ask("chat:fetch-image", {{"cid", 1}, {"name", name}}), nullptr) << name;
}

}  // namespace
}  // namespace kq
