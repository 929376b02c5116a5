/*
 * Runs the icon requests against a made-up server, from the request of a page to the file transfer
 * and back. Most tests put files on the host or make it refuse commands, then send requests
 * through the router and look at the answers. The list asked_for_files holds the times at which
 * downloads were requested, so its length shows whether an answer came from memory and its gaps
 * show the pace. Time passes through the runtime, which has to run before spawned requests can
 * finish.
 */
#include <QBuffer>
#include <QImage>

#include "base/text.h"
#include "base/translations.h"
#include "features/features.h"
#include "features/icons/icon.h"
#include "features/pictures/person_on_server.h"
#include "support/picture_file.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The first six bytes are enough to pass as a GIF; the rest need not be a real picture.
const std::string picture = "GIF89a picture";
const std::string picture_url = "data:image/gif;base64," + base64(picture);

struct IconsTest : testing::Test, PersonOnServer {
    IconsTest() {
        set_locale("de");
        add_icons(program);
        log_in();
    }
    // A missing icon is still a successful answer, with the status "error". So value() fails only
    // when the request itself does.
    Json icon(std::int64_t id) {
        return ask("icons:resolve", {{"iconId", id}, {"serverUniqueId", tab->session.server_uid}}).value();
    }
    // Requests several icons at the same time. Returns the answers in the order of `ids`.
    std::vector<Json> icons(std::initializer_list<std::int64_t> ids) {
        // The list gets its full size first, because each task writes to its own place whenever it
        // finishes. A request that fails leaves null there.
        std::vector<Json> found(ids.size());
        std::size_t at = 0;
        for (auto id : ids)
            runtime.spawn([&, id, place = at++]() -> Task<> {
                found[place] = CO_TRY(co_await router.dispatch(
                    "icons:resolve", {{"iconId", id}, {"serverUniqueId", tab->session.server_uid}}, "main"));
                co_return Result<>();
            });
        // Two minutes leave room for the pause of 60 seconds after a flood refusal and for
        // repeated transfers.
        runtime.run_for(minutes(2));
        return found;
    }
    void keep_on_server(std::int64_t id) { host->files.put(0, "/icon_" + std::to_string(id), picture); }
};

TEST_F(IconsTest, TheProgramsOwnNeedNoServer) {
    EXPECT_EQ(icon(0), Json({{"status", "empty"}}));
    EXPECT_EQ(icon(300), Json({{"status", "loaded"}, {"spriteId", "client-group_300"}}));
    EXPECT_EQ(icon(400), Json({{"status", "empty"}}));
    // A request without an id is answered like icon 0.
    EXPECT_EQ(ask("icons:resolve"), Json({{"status", "empty"}}));
    EXPECT_TRUE(asked_for_files.empty());
}

TEST_F(IconsTest, ComeOneByOneAndNeverTwice) {
    for (auto id : {2000, 2001, 2002}) keep_on_server(id);
    const Json loaded{{"status", "loaded"}, {"url", picture_url}};
    // 2000 is wanted twice at the same time, but both requests share one download, which makes
    // three in all.
    EXPECT_THAT(icons({2000, 2001, 2000, 2002}), ElementsAre(loaded, loaded, loaded, loaded));
    ASSERT_EQ(asked_for_files.size(), 3u);
    for (std::size_t i = 1; i < 3; ++i)
        EXPECT_GE(asked_for_files[i] - asked_for_files[i - 1], milliseconds(350));
    EXPECT_EQ(icon(2001), loaded);

    // After a restart, pages get the stored icons before the tab has connected. A damaged file counts as
    // missing.
    tab->session.state = TabState::disconnected;
    // The name follows icon_file_name for the server "broken" and the id 2000. The file must exist
    // before the folder is copied below.
    write_file(registry.data_dir / "icons" / fs::path("v2-broken-2000.bin"), "").value();
    TestProgram next;
    fs::copy(registry.data_dir / "icons", next.registry.data_dir / "icons", fs::copy_options::recursive);
    add_icons(next.program);
    auto after_restart = [&](std::string server, int id) {
        return *next.ask("icons:resolve", {{"iconId", id}, {"serverUniqueId", server}});
    };
    EXPECT_EQ(after_restart(tab->session.server_uid, 2000), loaded);
    EXPECT_EQ(after_restart(tab->session.server_uid, 2003), Json({{"status", "empty"}}));
    EXPECT_EQ(after_restart("broken", 2000), Json({{"status", "empty"}}));
    // None of the three lookups after the restart led to a download, not even those for the
    // missing and the damaged file.
    EXPECT_EQ(asked_for_files.size(), 3u);
}

TEST_F(IconsTest, AreFoundUnderTheNegativeNumberToo) {
    keep_on_server(-5);
    EXPECT_EQ(icon(-5)["url"], picture_url);
    EXPECT_EQ(icon(4294967291)["url"], picture_url);
    // The first request tries /icon_4294967291 and then /icon_-5. The second number is the same
    // icon and is answered from memory, so the count stays at 2.
    EXPECT_EQ(asked_for_files.size(), 2u);
}

TEST_F(IconsTest, AMissingOneIsAskedForAgainOnlyWhenThereIsNews) {
    EXPECT_THAT(icon(2000)["errorMessage"], "Icon 2000 (/icon_2000): file not found");
    EXPECT_EQ(icon(2000)["status"], "error");
    // The second request repeats the remembered failure without asking the server.
    EXPECT_EQ(asked_for_files.size(), 1u);
    keep_on_server(2000);
    // A channel that now uses icon 2000 is news about this icon, so its failure no longer counts.
    host->command(host->add_made_up_client("Bob", 1), "channeledit cid=1 channel_icon_id=2000");
    runtime.run_for(seconds(1));
    EXPECT_EQ(icon(2000)["url"], picture_url);

    EXPECT_EQ(icon(2001)["status"], "error");
    keep_on_server(2001);
    // Putting the file on the server is no news by itself; the program learns of it through the
    // notice below.
    EXPECT_EQ(icon(2001)["status"], "error");
    host->tell_all("notifystartdownload port=40000");
    runtime.run_for(seconds(1));
    EXPECT_EQ(icon(2001)["url"], picture_url);
}

TEST_F(IconsTest, TheServersFloodProtectionIsRespected) {
    keep_on_server(2001);
    host->refusals["ftinitdownload"] = {3331, "flooding too much"};
    const auto start = runtime.now();
    runtime.spawn([&]() -> Task<> {
        (void)co_await router.dispatch("icons:resolve", {{"iconId", 2000}, {"serverUniqueId", "x"}}, "main");
        // The refusal ends as soon as the first request is answered. So the wait measured below
        // comes from the program and not from the server.
        host->refusals.clear();
        co_return Result<>();
    });
    runtime.run_for(seconds(1));
    EXPECT_EQ(icons({2001})[0]["url"], picture_url);
    // The pause applies to the whole connection: 2001 was never refused, yet it has to wait for
    // the 60 seconds after the refusal of 2000.
    EXPECT_GE(asked_for_files.back() - start, seconds(60));
    EXPECT_EQ(asked_for_files.size(), 2u);
}

TEST_F(IconsTest, ABrokenTransferIsTriedAgainSoon) {
    keep_on_server(2000);
    host->files.cut_after = 3;
    EXPECT_THAT(icons({2000})[0]["errorMessage"], HasSubstr("file transfer incomplete"));
    // One request makes two attempts before it reports the error. Unlike a missing file, a broken
    // transfer needs no news before the next request may try again.
    EXPECT_EQ(asked_for_files.size(), 2u);
    host->files.cut_after = FileStore::endless;
    EXPECT_EQ(icon(2000)["url"], picture_url);
}

TEST_F(IconsTest, ALargePictureBecomesASmallIcon) {
    auto upload = [&](const QByteArray& bytes) {
        return ask("icons:upload", {{"data", Json::binary({bytes.begin(), bytes.end()})}});
    };
    // The program must scale down two pictures: one has too many bytes, the other is a small file with too
    // many pixels.
    for (auto [size, format] : {std::pair(QSize(600, 300), "bmp"), {QSize(4800, 2400), "png"}}) {
        // 600 x 300 pixels at 3 or more bytes each make a BMP of at least 540,000 bytes, above the
        // limit of 262,144. The PNG of one colour is small but has 11,520,000 pixels.
        QImage photo(size, QImage::Format_RGB32);
        photo.fill(Qt::red);
        QByteArray bytes;
        QBuffer buffer(&bytes);
        photo.save(&buffer, format);
        auto id = upload(bytes).value()["iconId"].get<std::int64_t>();
        auto icon = QImage::fromData(
            QByteArray::fromStdString(host->files.read(0, "/icon_" + std::to_string(id)).value_or("")));
        // The longer side shrinks to 128 and the ratio of 2:1 stays. If the file were missing, the
        // empty bytes would give an image without a size and fail here.
        EXPECT_EQ(icon.size(), QSize(128, 64));
        EXPECT_EQ(icon.pixelColor(5, 5), Qt::red);
    }
    // Scaling down a GIF would keep only its first frame, so the program refuses animations that are too
    // large.
    const QByteArray head("GIF89a\1\0\1\0\x80\0\0\xff\0\0\0\0\0", 19),
        frame(",\0\0\0\0\1\0\1\0\0\2\2\x44\1\0", 15),
        comment = "!\xfe" + ('\xff' + QByteArray(255, 'x')).repeated(1100) + '\0';
    EXPECT_TRUE(upload(head + comment + frame + ";"));
    EXPECT_EQ(upload(head + comment + frame + frame + ";").error().text, "Icon zu groß (max. 256 KiB)");
}

TEST_F(IconsTest, TellNobodyWhereAPhotoWasTaken) {
    const auto clean = picture_file("PNG"), photo = clean + "at home";
    // The id is computed from the bytes that are kept. It equals the id of the clean file, so what
    // followed the end of the PNG was cut off before.
    EXPECT_EQ(ask("icons:upload", {{"data", Json::binary({photo.begin(), photo.end()})}}),
              Json({{"iconId", icon_id_of_bytes(clean)}}));
}

TEST_F(IconsTest, AreAddedListedAndRemoved) {
    auto refused = [&](Json payload) { return ask("icons:upload", std::move(payload)).error().text; };
    EXPECT_EQ(refused({{"path", ""}}), "Keine Datei angegeben");
    EXPECT_EQ(refused({{"path", "/nowhere"}}), "No such file or directory");
    // When data is present, it wins over the path, even if it is empty.
    EXPECT_EQ(refused({{"data", Json::array()}, {"path", "/etc/hostname"}}), "Datei ist leer");
    // 262,145 is one byte more than 256 KiB.
    EXPECT_EQ(refused({{"data", Json::binary(std::vector<std::uint8_t>(262'145))}}),
              "Icon zu groß (max. 256 KiB)");

    const std::int64_t id = icon_id_of_bytes(picture);
    Json::binary_t data(std::vector<std::uint8_t>(picture.begin(), picture.end()));
    EXPECT_EQ(ask("icons:upload", {{"data", data}}), Json({{"iconId", id}}));
    EXPECT_EQ(host->files.read(0, "/icon_" + std::to_string(id)), picture);
    EXPECT_EQ(icon(id)["url"], picture_url);
    // The upload already put the icon into memory, so showing it needs no download.
    EXPECT_TRUE(asked_for_files.empty());
    host->files.put(0, "/icon_100", picture);
    // The list leaves out icon_100, although it lies on the server.
    EXPECT_EQ(ask("icons:list"), Json({{"icons", {{{"id", id}, {"size", picture.size()}}}},
                                       {"serverUniqueId", tab->session.server_uid}}));

    const Error built_in = ask("icons:delete", {{"iconId", 1000}}).error();
    EXPECT_EQ(built_in.text, "Lokale Icons können nicht gelöscht werden");
    EXPECT_EQ(built_in.key, "failure.iconBuiltIn");  // pages translate this key into the user's language
    EXPECT_EQ(ask("icons:delete", {{"iconId", id}}), nullptr);
    EXPECT_EQ(icon(id)["status"], "error");
    EXPECT_THAT(events_named("icons:on-changed"), ElementsAre(Json{{"iconId", id}, {"action", "uploaded"}},
                                                              Json{{"iconId", id}, {"action", "deleted"}}));
    host->refusals["ftgetfilelist"] = {2568, "insufficient client permissions"};
    // A refused listing gives an empty list instead of an error.
    EXPECT_EQ(ask("icons:list").value()["icons"], Json::array());
}

TEST_F(IconsTest, TheViewerClosesWithTheChoice) {
    windows.open = {"icon-viewer", "icons", "main"};
    EXPECT_EQ(ask("icons:pick", {{"iconId", -1}}).error().text, "Ungültige Icon-ID");
    // An id may come as text; the event carries it as the number 12. The refused pick before it
    // sent no event and closed no window.
    EXPECT_EQ(ask("icons:pick", {{"iconId", "12"}, {"source", "group"}}), Json({{"ok", true}}));
    EXPECT_THAT(events_named("icons:on-picked"), ElementsAre(Json{{"iconId", 12}, {"source", "group"}}));
    EXPECT_THAT(desktop.changes,
                ElementsAre(std::pair(std::string("icon-viewer"), WindowChange{.close = true})));
}

}  // namespace
}  // namespace kq
