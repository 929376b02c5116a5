#include "features/pictures/picture_bytes.h"

#include <QBuffer>
#include <QImageReader>

#include "base/text.h"

namespace kq {

std::string_view picture_type(std::string_view bytes) {
    if (bytes.size() >= 8 && bytes.starts_with("\x89PNG")) return "image/png";
    if (bytes.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
    if (bytes.size() >= 6 && bytes.starts_with("GIF8")) return "image/gif";
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return "";
}

std::int64_t pixels_of(const std::string& bytes) {
    QByteArray data = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setDecideFormatFromContent(true);
    QSize size = reader.size();
    return size.isEmpty() ? 0 : std::int64_t(size.width()) * size.height();
}

std::string data_url(std::string_view type, std::string_view bytes) {
    return "data:" + std::string(type) + ";base64," + base64(bytes);
}

}  // namespace kq
