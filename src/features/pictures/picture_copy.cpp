/*
 * Turns the bytes of a picture into a small still image inside a data URL. `PictureReader` settles
 * the format from the bytes and hands Qt a buffer over its own copy, and `still_copy` scales,
 * decodes and encodes again as PNG or JPEG.
 */
#include "features/pictures/picture_copy.h"

#include <QImageWriter>

#include "features/pictures/picture_bytes.h"

namespace kq {

PictureReader::PictureReader(const std::string& bytes) {
    constexpr int most_megabytes = 512;  // of a picture as it is drawn; the library's own limit is less
    static const bool raised = (QImageReader::setAllocationLimit(most_megabytes), true);
    (void)raised;

    auto kind = library_kind(bytes);
    // An icon file may hold a PNG, whose texts stay.
    bool is_safe = !kind.empty() && (kind != "ico" || (!bytes.contains("zTXt") && !bytes.contains("iTXt")));
    // For a refused kind `data` stays empty, so reading fails and `still_copy` returns "".
    if (is_safe) data = QByteArray::fromStdString(kind == "png" ? without_texts(bytes) : bytes);
    buffer.open(QIODevice::ReadOnly);
    reader.setDevice(&buffer);
    reader.setAutoDetectImageFormat(false);
    reader.setFormat(QByteArray(kind.data(), qsizetype(kind.size())));
}

std::string still_copy(const std::string& bytes, QSize most) {
    PictureReader reader(bytes);
    reader->setAutoTransform(true);
    // Qt scales before it rotates, so for a quarter turn the limit must be swapped to match the
    // stored sides.
    if (reader->transformation() & QImageIOHandler::TransformationRotate90) most.transpose();
    QSize size = reader->size();
    // Smaller pictures are never enlarged. 10000x10 within 100x100 would become 100x0, hence the
    // minimum of 1.
    if (size.width() > most.width() || size.height() > most.height())
        reader->setScaledSize(size.scaled(most, Qt::KeepAspectRatio).expandedTo({1, 1}));
    QImage image = reader->read();
    if (image.isNull()) return "";

    const char* format = image.hasAlphaChannel() ? "png" : "jpeg";
    QByteArray copy;
    QBuffer made(&copy);
    QImageWriter writer(&made, format);
    if (!image.hasAlphaChannel()) writer.setQuality(88);
    if (!writer.write(image)) return "";
    return data_url(std::string("image/") + format, copy.toStdString());
}

}  // namespace kq
