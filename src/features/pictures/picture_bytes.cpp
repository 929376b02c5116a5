#include "features/pictures/picture_bytes.h"

#include <QBuffer>
#include <QImageReader>

#include "base/text.h"

namespace kq {
namespace {

// As GIF and WebP write it, the lowest byte first; 0 beyond the end.
std::int64_t number_in(std::string_view bytes, std::size_t at, std::size_t length) {
    std::int64_t number = 0;
    for (std::size_t i = at + length; i-- > at;)
        number = number << 8 | (i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0);
    return number;
}

struct Gif {
    std::int64_t pixels = 0;  // a page makes room for the largest that any part of the file asks for
    int frames = 0;
};
Gif read_gif(std::string_view gif) {
    auto colours = [&](std::size_t at) {
        auto flags = number_in(gif, at, 1);
        return std::size_t(flags & 0x80 ? 6 << (flags & 7) : 0);
    };
    auto width = number_in(gif, 6, 2), height = number_in(gif, 8, 2);
    int frames = 0;
    for (std::size_t at = 13 + colours(10); at < gif.size(); ++at) {
        if (gif[at] == ',') {
            ++frames;
            width = std::max(width, number_in(gif, at + 1, 2) + number_in(gif, at + 5, 2));
            height = std::max(height, number_in(gif, at + 3, 2) + number_in(gif, at + 7, 2));
            at += 11 + colours(at + 9);
        } else if (gif[at] == '!') {
            at += 2;
        } else {
            break;
        }
        while (auto length = number_in(gif, at, 1)) at += 1 + std::size_t(length);
    }
    return {frames ? width * height : 0, frames};
}

std::int64_t pixels_of_webp(std::string_view webp) {
    auto kind = webp.substr(12, 4);
    if (kind == "VP8X") return (1 + number_in(webp, 24, 3)) * (1 + number_in(webp, 27, 3));
    if (kind == "VP8 ") return (number_in(webp, 26, 2) & 0x3fff) * (number_in(webp, 28, 2) & 0x3fff);
    if (kind != "VP8L") return 0;
    auto both = number_in(webp, 21, 4);
    return (1 + (both & 0x3fff)) * (1 + (both >> 14 & 0x3fff));
}

}  // namespace

std::string_view picture_type(std::string_view bytes) {
    if (bytes.size() >= 8 && bytes.starts_with("\x89PNG")) return "image/png";
    if (bytes.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
    if (bytes.size() >= 6 && bytes.starts_with("GIF8")) return "image/gif";
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return "";
}

std::int64_t pixels_of(const std::string& bytes) {
    auto type = picture_type(bytes);
    if (type == "image/gif") return read_gif(bytes).pixels;
    if (type == "image/webp") return pixels_of_webp(bytes);
    QByteArray data = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setDecideFormatFromContent(true);
    QSize size = reader.size();
    return size.isEmpty() ? 0 : std::int64_t(size.width()) * size.height();
}

bool may_move(std::string_view bytes) {
    auto type = picture_type(bytes);
    if (type == "image/gif") return read_gif(bytes).frames > 1;
    if (type == "image/webp")
        return bytes.size() > 20 && bytes.substr(12, 4) == "VP8X" && (bytes[20] & 2) != 0;
    return type == "image/png" && bytes.find("acTL") < bytes.find("IDAT");
}

std::string data_url(std::string_view type, std::string_view bytes) {
    return "data:" + std::string(type) + ";base64," + base64(bytes);
}

}  // namespace kq
