#include "features/pictures/picture_copy.h"

#include <QBuffer>
#include <QImageReader>
#include <QImageWriter>

#include "features/pictures/picture_bytes.h"

namespace kq {

void allow_large_pictures() {
    constexpr int most_megabytes = 512;  // of a picture as it is drawn
    static const bool raised = (QImageReader::setAllocationLimit(most_megabytes), true);
    (void)raised;
}

std::string still_copy(const std::string& bytes, QSize most) {
    allow_large_pictures();
    QByteArray data = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size()));
    QBuffer buffer(&data);
    buffer.open(QIODevice::ReadOnly);
    QImageReader reader(&buffer);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    if (reader.transformation() & QImageIOHandler::TransformationRotate90) most.transpose();
    QSize size = reader.size();
    if (size.width() > most.width() || size.height() > most.height())
        reader.setScaledSize(size.scaled(most, Qt::KeepAspectRatio).expandedTo({1, 1}));
    QImage image = reader.read();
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
