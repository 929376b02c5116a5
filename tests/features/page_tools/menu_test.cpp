#include <QBuffer>
#include <QImage>

#include "base/text.h"
#include "features/page_tools/menu_icons.h"
#include "features/page_tools/menu_requests.h"
#include "support/result_of.h"
#include "support/test_program.h"

namespace kq {
namespace {

QImage image_of(const std::string& png) {
    return QImage::fromData(reinterpret_cast<const uchar*>(png.data()), int(png.size()));
}
QColor middle(const std::string& png) {
    QImage image = image_of(png);
    return image.isNull() ? QColor() : image.pixelColor(image.width() / 2, image.height() / 2);
}
std::string url_of(int width, int height, const char* format = "PNG") {
    QImage image(width, height, QImage::Format_ARGB32);
    image.fill(qRgba(200, 100, 0, 255));
    QBuffer buffer;
    buffer.open(QIODevice::WriteOnly);
    image.save(&buffer, format);
    return "data:image/png;base64," + base64(buffer.data().toStdString());
}

struct MenuTest : testing::Test, TestProgram {
    int asked = 0;
    Json icon{{"status", "loaded"}, {"url", url_of(16, 16)}};
    milliseconds server_takes{0};

    MenuTest() {
        add_menu_requests(router, runtime, desktop, painter_of(program),
                          read_file("ui/public/sprite.svg").value());
        router.add("icons:resolve", [this](IpcRequest&) -> Task<Json> {
            ++asked;
            if (server_takes > milliseconds(0)) co_await runtime.sleep_for(server_takes);
            co_return icon;
        });
    }
    // Shows a menu and returns a letter for each entry: "x" if the entry has a picture, "-" if not.
    std::string pictures(Json items) {
        std::string found;
        for (auto& item : items) item["label"] = "x";
        ask("context-menu:show", {{"items", std::move(items)}});
        for (const MenuItem& item : desktop.menus.back()) found += item.icon_png.empty() ? '-' : 'x';
        return found;
    }
};

TEST_F(MenuTest, ShowsWhatHasALabel) {
    desktop.chosen_item = "copy|link";
    EXPECT_EQ(ask("context-menu:show",
                  {{"items",
                    {{{"id", "nameless"}},
                     {{"type", "separator"}, {"id", "x"}, {"icon", "client-group_100"}},
                     {{"type", "checkbox"}, {"id", "check"}, {"label", "Check"}, {"checked", true}},
                     {{"type", "Checkbox"}, {"id", "plain"}, {"label", "Plain"}, {"submenu", Json::array()}},
                     {{"id", "parent"},
                      {"label", "More"},
                      {"submenu", {{{"id", "child"}, {"label", "Child"}}, 5}}}}}}),
              "copy|link");
    EXPECT_EQ(desktop.menus.back(),
              (std::vector<MenuItem>{{.separator = true},
                                     {.id = "check", .label = "Check", .checked = true},
                                     {.id = "plain", .label = "Plain"},
                                     {.label = "More", .submenu = {{.id = "child", .label = "Child"}}}}));
    desktop.chosen_item = "";
    EXPECT_EQ(ask("context-menu:show"), nullptr);
}

TEST_F(MenuTest, APictureComesFromWhereTheEntrySays) {
    Json of_server{{"iconId", 5000}, {"serverUniqueId", "uid"}};
    EXPECT_EQ(pictures({of_server,
                        {{"icon", "client-group_300"}},
                        {{"icon", "unknown"}},
                        {{"iconDataUrl", "data:image/png;base64,broken"}, {"icon", "client-group_300"}},
                        {{"iconId", 5000}, {"icon", "client-group_300"}}}),
              "xx--x");
    // The program requests only the icon of the first entry. The last entry has an icon id, too, but does not
    // name the server to which the icon belongs.
    EXPECT_EQ(asked, 1);
    icon = {{"status", "loaded"}, {"spriteId", "client-group_100"}};
    EXPECT_EQ(pictures({{{"iconId", 100}}}), "x");
    icon = {{"status", "error"}, {"url", url_of(16, 16)}};
    of_server["icon"] = "client-group_600";
    EXPECT_EQ(pictures({of_server, {{"iconId", 400}}}), "x-");
}

TEST_F(MenuTest, AServerThatTakesItsTimeDelaysNoMenu) {
    server_takes = seconds(20);
    Json entry{{"iconId", 5000}, {"serverUniqueId", "uid"}};
    desktop.chosen_item = "x";
    auto start = runtime.now();
    Time shown;
    runtime.spawn([&]() -> Task<> {
        entry["label"] = "x";
        CO_TRY(co_await router.dispatch("context-menu:show", {{"items", {entry, entry, entry}}}, "main"));
        shown = runtime.now();
        co_return Result<>();
    });
    runtime.run_for(minutes(1));
    EXPECT_LE(shown - start, milliseconds(300));
    EXPECT_EQ(asked, 3);
}

TEST(MenuIcons, AllOfTheSpriteCanBeDrawnAlone) {
    auto sprite = read_file("ui/public/sprite.svg").value();
    std::vector<std::string> drawn;
    for (auto name : {"100", "200", "300", "500", "600"})
        drawn.push_back(draw_sprite_icon(sprite, "client-group_" + std::string(name)));
    for (auto& icon : drawn) {
        EXPECT_EQ(image_of(icon).size(), QSize(16, 16));
        EXPECT_EQ(std::ranges::count(drawn, icon), 1);
    }
    for (auto name : {"client-group_400", "client-group", "", "\" "})
        EXPECT_EQ(draw_sprite_icon(sprite, name), "");
    for (auto broken : {"id=\"a\"", "<svg id=\"a\"", "<svg id=\"a\">", "<svg id=\"a\"><circle r=\"</svg>",
                        "<svg id=\"a\"><g/></svg>"})
        EXPECT_EQ(draw_sprite_icon(broken, "a"), "") << broken;
}

struct MenuIconsTest : testing::Test, TestProgram {
    std::string draw(std::string url) {
        return result_of(runtime, draw_url_icon(runtime, painter_of(program), std::move(url))).value_or("");
    }
};

TEST_F(MenuIconsTest, ADataUrlBecomesASmallPicture) {
    for (auto [width, height, wanted] :
         {std::tuple(32, 32, QSize(16, 16)), {12, 12, {12, 12}}, {40, 10, {16, 16}}, {16, 16, {16, 16}}}) {
        auto icon = draw(url_of(width, height));
        EXPECT_EQ(image_of(icon).size(), wanted);
        EXPECT_EQ(middle(icon), QColor(200, 100, 0));
    }
    // The program scales an SVG drawing so that it fills the square of a menu icon.
    auto drawing = [](std::string content) {
        return "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='64' height='32'>" +
               content + "%3c/svg>";
    };
    EXPECT_EQ(middle(draw(drawing("<rect width='64' height='32' fill='%2300ff00'/>"))), QColor(0, 255, 0));
    EXPECT_EQ(draw(drawing("")), "");
    auto good = url_of(4, 4);
    for (auto bad : {std::string("DATA") + good.substr(4), good.substr(0, good.find(',')), url_of(4000, 4000),
                     std::string("data:,100%"), std::string()})
        EXPECT_EQ(draw(bad), "") << bad.substr(0, 100);
}

}  // namespace
}  // namespace kq
