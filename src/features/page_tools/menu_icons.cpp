/*
 * Finds and draws the icons of menu entries and keeps them as PNG bytes. MenuIcons::find tries the
 * sources in order: a data URL, an icon id resolved through the router, then a name in the sprite.
 * Drawing runs on the thread pool or in the Painter, while the shared map of finished icons is
 * touched outside the pool work. An empty string stands for "no icon" on the whole path, and is
 * cached like a picture.
 */
#include "features/page_tools/menu_icons.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QPainter>
#include <QSvgRenderer>
#include <charconv>

#include "base/text.h"
#include "features/pictures/picture_bytes.h"
#include "features/pictures/resample.h"
#include "runtime/reply.h"

namespace kq {
namespace {

constexpr int side = 16;
// Number of icons the cache may hold before remember empties it.
constexpr std::size_t most_drawn = 4000;

std::string png(const QImage& image) {
    if (image.isNull()) return "";
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "png");
    return bytes.toStdString();
}

bool is_empty(const QImage& image) {
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (qAlpha(image.pixel(x, y)) != 0) return false;
    return true;
}

// Scales the SVG to the size of an icon.
std::string draw_own(const std::string& svg) {
    QSvgRenderer drawing;
    if (!drawing.load(QByteArray::fromStdString(svg))) return "";
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    // A new QImage has undefined pixels, so without this the transparent parts would show garbage
    // and is_empty could not work.
    image.fill(Qt::transparent);
    QPainter painter(&image);
    drawing.render(&painter, QRectF(0, 0, side, side));
    // The painter must let go of the image before its pixels are read.
    painter.end();
    return is_empty(image) ? "" : png(image);
}

// Decodes "%" escapes: "a%20b" gives "a b". A "%" without two hex digits after it stays as it is,
// as in "5%" or "%4g", where from_chars stops after one digit.
std::string bytes_of_escapes(std::string_view text) {
    std::string bytes;
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        auto digits = text.substr(i + 1, 2);
        bool is_escape = text[i] == '%' && digits.size() == 2 &&
                         std::from_chars(digits.data(), digits.data() + 2, byte, 16).ptr == digits.data() + 2;
        bytes += is_escape ? char(byte) : text[i];
        if (is_escape) i += 2;
    }
    return bytes;
}

// The content of a data URL; "" for all other addresses.
std::string bytes_of(std::string_view url) {
    auto comma = url.find(',');
    if (!url.starts_with("data:") || comma == url.npos) return "";
    auto payload = url.substr(comma + 1);
    if (!url.substr(0, comma).ends_with(";base64")) return bytes_of_escapes(payload);
    return from_base64(trim(payload)).value_or("");
}

}  // namespace

std::string draw_sprite_icon(std::string_view sprite, std::string_view name) {
    // The quotes belong to the search text, so "mic" does not match "mic-off". From the id the
    // search goes back to the opening "<svg" and forward to the end of that tag and the first
    // "</svg>"; npos is passed along if a step fails.
    auto id = sprite.find("id=\"" + std::string(name) + "\"");
    auto start = id == sprite.npos ? id : sprite.rfind("<svg", id);
    auto inner = start == sprite.npos ? start : sprite.find('>', start);
    auto end = inner == sprite.npos ? inner : sprite.find("</svg>", inner);
    if (end == sprite.npos) return "";
    // The content gets a new root element, so the attributes of the old one are lost and the
    // shapes must fit a 16 x 16 view box.
    return draw_own(
        "<svg xmlns=\"http://www.w3.org/2000/svg\" width=\"16\" height=\"16\" viewBox=\"0 0 16 16\">" +
        std::string(sprite.substr(inner + 1, end - inner - 1)) + "</svg>");
}

Task<std::string> draw_url_icon(Runtime& runtime, Painter& painter, std::string url) {
    bool is_drawing = url.starts_with("data:image/svg");
    auto file = *co_await runtime.on_pool([&] {
        auto bytes = bytes_of(url);
        auto pixels = pixel_count(bytes);
        // Pictures made of pixels are checked for size before they are decoded. A drawing has no
        // pixel count and skips this.
        return is_drawing || (pixels > 0 && pixels <= most_small_pixels) ? bytes : "";
    });
    if (file.empty()) co_return "";
    auto image = CO_TRY(co_await (is_drawing ? painter.drawing(file) : painter.pixels(file)));
    co_return co_await runtime.on_pool([&]() -> std::string {
        image.convertTo(QImage::Format_ARGB32_Premultiplied);
        // Small pictures keep their size: 12 x 12 stays, 32 x 20 is resampled to 16 x 16. Drawings
        // are resampled in any case.
        if (is_drawing || image.width() > side || image.height() > side)
            image = resample(image, {side, side}, lanczos3);
        return is_drawing && is_empty(image) ? "" : png(image);
    });
}

boost::asio::awaitable<std::string> MenuIcons::from_sprite(std::string name) {
    if (name.empty()) co_return "";
    // The prefix keeps sprite names apart from the hashed URLs in the same map.
    auto key = "sprite:" + name;
    if (auto known = drawn.find(key); known != drawn.end()) co_return known->second;
    auto image = co_await runtime.on_pool([&] { return draw_sprite_icon(sprite, name); });
    remember(std::move(key), *image);
    co_return *image;
}

Task<std::string> MenuIcons::from_url(std::string url) {
    // The hash keeps the key at 20 bytes plus the prefix, however long the data URL is. It must be
    // taken before the URL is moved away.
    auto hash =
        QCryptographicHash::hash(QByteArrayView(url.data(), qsizetype(url.size())), QCryptographicHash::Sha1);
    auto key = "data:" + hash.toStdString();
    if (auto known = drawn.find(key); known != drawn.end()) co_return known->second;
    auto image = CO_TRY(co_await draw_url_icon(runtime, painter, std::move(url)));
    remember(std::move(key), image);
    co_return image;
}

void MenuIcons::remember(std::string key, const std::string& image) {
    // Dropping everything is enough, as a lost icon is simply drawn again.
    if (drawn.size() >= most_drawn) drawn.clear();
    drawn[std::move(key)] = image;
}

Task<std::string> MenuIcons::from_server(Json wanted, std::string window) {
    auto answer = CO_TRY(co_await router.dispatch("icons:resolve", std::move(wanted), std::move(window)));
    // An icon that is not loaded yet is not cached, so the next menu asks again.
    if (text_at(answer, "status") != "loaded") co_return "";
    if (auto image = co_await from_sprite(text_at(answer, "spriteId")); !image.empty()) co_return image;
    auto url = text_at(answer, "url");
    co_return url.empty() ? "" : co_await from_url(url);
}

// Waits for the icon, but only until the menu has to open. A late icon is cached for the next menu.
boost::asio::awaitable<std::string> MenuIcons::in_time(Task<std::string> icon, Time until) {
    auto ends = make_reply<std::string>(runtime);
    // The icon is drawn in a task of its own, so it goes on after the wait ends and can still
    // reach the cache. That task uses this object, which must therefore outlive it.
    runtime.spawn([icon = std::move(icon), sender = std::move(ends.first)]() mutable -> Task<> {
        sender.send(CO_TRY(co_await std::move(icon)));
        co_return Result<>();
    });
    co_return (co_await ends.second.wait(until)).value_or("");
}

boost::asio::awaitable<std::string> MenuIcons::find(const Json& entry, const IpcRequest& menu, Time until) {
    // A data URL settles the matter: if it gives no picture, the other sources are not tried.
    if (auto url = text_at(entry, "iconDataUrl"); !url.empty())
        co_return co_await in_time(from_url(url), until);
    // Ids may arrive as negative signed numbers; the casts turn -1 into 4294967295.
    auto id = std::uint32_t(std::uint64_t(lenient_integer_at(entry, "iconId").value_or(0)));
    auto server = text_at(entry, "serverUniqueId");
    // Ids from 1 to 1000 need no server, larger ones do. If this yields nothing, the sprite name
    // below is the fallback.
    if (id != 0 && (id <= 1000 || !server.empty())) {
        Json wanted{{"iconId", id}, {"serverUniqueId", server}};
        if (!menu.connection_id.empty()) wanted["connectionId"] = menu.connection_id;
        if (auto image = co_await in_time(from_server(wanted, menu.window), until); !image.empty())
            co_return image;
    }
    co_return co_await from_sprite(text_at(entry, "icon"));
}

}  // namespace kq
