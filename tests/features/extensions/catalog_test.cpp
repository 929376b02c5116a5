#include "features/extensions/catalog.h"

#include <gmock/gmock.h>

#include <fstream>

#include "features/extensions/catalog_requests.h"
#include "support/archives.h"
#include "support/fake_web.h"
#include "support/test_program.h"

namespace kq {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Catalog, ReadsWhatIsComplete) {
    auto items = read_catalog(R"({"items": [
        {"name": " Zoo ", "download_url": "http://a/?x=1&ID=42&y", "type": " Themes ", "size_bytes": "2.9"},
        {"name": "Ärger", "download_url": "http://a/b", "id": 17, "size": 12, "size_bytes": "many"},
        {"name": "apfel", "download_url": "http://a/b", "id": " 7", "type": "PLUGINS", "size_bytes": -5, "size": 12},
        {"name": " ", "download_url": "http://a"}, {"name": "no address"}, 3]})",
                              200)
                     .value();
    std::vector<std::string> found;
    for (auto& item : items)
        found.push_back(item.name + "|" + item.id + "|" + item.type + "|" + std::to_string(item.size));
    EXPECT_THAT(found, ElementsAre("apfel| 7|plugin|0", "Ärger|17|soundpack|12", "Zoo|42|theme|2"));
}

TEST(Catalog, SaysWhyThereIsNone) {
    struct {
        const char* body;
        int status;
        const char* reason;
    } cases[] = {{"<html>", 200, "Pack-Katalog: ungültige Antwort (200)"},
                 {"", 404, "Pack-Katalog-Fehler (404)"},
                 {R"({"ok": true, "items": [], "message": "closed"})", 503, "closed"},
                 {R"({"ok": false, "error": "", "message": "away"})", 200, "away"}};
    for (auto [body, status, reason] : cases) {
        auto read = read_catalog(body, status);
        ASSERT_FALSE(read) << body;
        EXPECT_EQ(read.error().text, reason);
    }
    EXPECT_TRUE(read_catalog(" ", 200)->empty());
}

constexpr char svg[] = "<svg xmlns='http://www.w3.org/2000/svg'/>";

struct CatalogTest : testing::Test, TestProgram {
    FakeWeb web;
    const SoundPacks packs{folder.path, folder.path / "program", [](auto&) { return std::nullopt; }};

    CatalogTest() {
        add_catalog(router, runtime, events, web.client(), "https://catalog.example", packs, folder.path,
                    painter_of(program));
        web.pages["https://catalog.example/api/packs.php?type=soundpack"] = {
            .status = 200,
            .body = R"({"items": [{"id": 5, "name": "Bells", "download_url": "https://a.example/5",
                                   "image_url": "https://a.example/5.svg#x"}]})"};
        web.pages["https://a.example/5.svg"] = {
            .status = 200, .headers = {{"content-type", "image/svg+xml"}, {"etag", "one"}}, .body = svg};
        offer("1.0");
    }
    void offer(std::string version) {
        web.pages["https://a.example/5"] = {
            .status = 200,
            .body = make_archive({{"settings.ini", "[info]\nname=Bells\nversion=" + version + "\n"},
                                  {"connection.connected.wav", version}})};
    }
    Result<Json> download() {
        return ask("soundpack:download", {{"catalogId", "5"}, {"downloadUrl", "https://a.example/5"}});
    }
    Result<PageFile> load(std::string address) {
        Result<PageFile> file = fail("no answer");
        runtime.spawn([&]() -> Task<> {
            file = co_await router.load({address});
            co_return Result<>();
        });
        runtime.run_for(seconds(1));
        return file;
    }
};

TEST_F(CatalogTest, PicturesComeThroughTheProgramAndStay) {
    auto items = ask("soundpack:list-available", {{"type", "soundpack"}}).value();
    auto address = text_at(items.at(0), "imageUrl");
    ASSERT_TRUE(address.starts_with("http://fnm-catalog-img.localhost/cache/"));
    auto key = address.substr(address.rfind('/') + 1);
    for (int i = 0; i < 2; ++i) {
        auto picture = load("fnm-catalog-img://localhost/cache/" + key);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->type, "image/svg+xml");
        EXPECT_THAT(picture->content, HasSubstr("data:image/png;base64,"));
    }
    EXPECT_EQ(web.asked.size(), 2u) << "the list and one picture";
    EXPECT_EQ(read_file(folder.path / "cache/catalog-images" / (key + ".svg")), svg) << "as it was sent";

    // After a week the program asks the web server whether the picture has changed. If the request fails,
    // pages still get the old picture.
    auto record = read_json_file(folder.path / "cache/catalog-images", key + ".meta.json");
    record["fetchedAt"] = 1;
    write_json_file(folder.path / "cache/catalog-images", key + ".meta.json", record).value();
    web.pages["https://a.example/5.svg"] = {.status = 500};
    EXPECT_TRUE(load("fnm-catalog-img://localhost/" + key));
    EXPECT_THAT(web.asked.back().headers, testing::Contains(std::pair("If-None-Match", "one")));
    EXPECT_FALSE(load("fnm-catalog-img://localhost/cache/https://a.example/5.svg"));

    // The program deletes old pictures when the cache gets too large.
    const auto images = folder.path / "cache/catalog-images";
    std::ofstream(images / "old.png").close();
    fs::resize_file(images / "old.png", 200 << 20);  // a sparse file, which needs no space on the disk
    ask("soundpack:list-available", {{"type", "soundpack"}}).value();
    EXPECT_FALSE(fs::exists(images / "old.png"));
    EXPECT_TRUE(fs::exists(images / (key + ".svg")));
}

TEST_F(CatalogTest, PicturesThatCannotBeShownAreNotAskedForAgainAndLeadNowhereElse) {
    web.pages["https://a.example/5.svg"].body = "<html>";
    auto items = ask("soundpack:list-available", {{"type", "soundpack"}}).value();
    auto key =
        text_at(items.at(0), "imageUrl").substr(std::string("http://fnm-catalog-img.localhost").size());
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(load("fnm-catalog-img://localhost" + key));
    ASSERT_EQ(web.asked.size(), 2u) << "the list and the picture";
    EXPECT_TRUE(web.asked[1].may_connect("203.0.113.5"));
    EXPECT_FALSE(web.asked[1].may_connect("192.168.0.1"));
}

TEST_F(CatalogTest, ANewPackTakesThePlaceOfTheOldOneOrLeavesItThere) {
    auto first = download();
    ASSERT_TRUE(first) << first.error().text;
    auto id = text_at(*first, "id");
    packs.choose(id).value();
    EXPECT_EQ(text_at(*first, "catalogId"), "5");
    std::vector<double> progress;
    for (auto& event : events_named("soundpack:on-download-progress"))
        progress.push_back(event.at("progress").get<double>());
    EXPECT_EQ(progress.front(), 0);
    EXPECT_EQ(progress.back(), 1);

    offer("2.0");
    EXPECT_EQ(text_at(*download(), "id"), id);
    EXPECT_EQ(packs.active().id, id);
    EXPECT_EQ(read_file(packs.folder() / id / "connection.connected.wav"), "2.0");

    web.pages["https://a.example/5"].body = "<html>";
    EXPECT_FALSE(download());
    web.pages["https://a.example/5"].status = 404;
    EXPECT_EQ(download(), fail("Download fehlgeschlagen (404)"));
    EXPECT_EQ(read_file(packs.folder() / id / "connection.connected.wav"), "2.0");
    EXPECT_EQ(packs.installed().size(), 1u);

    EXPECT_EQ(ask("soundpack:download", {{"catalogId", " "}}), fail("Ungültige Katalog-ID"));
    EXPECT_EQ(ask("soundpack:download", {{"catalogId", "7"}, {"downloadUrl", "ftp://a.example/"}}),
              fail("Ungültige Download-URL"));
}

}  // namespace
}  // namespace kq
