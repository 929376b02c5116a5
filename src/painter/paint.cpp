#include "painter/paint.h"

#include <librsvg/rsvg.h>

#include <QBuffer>
#include <QImageReader>
#include <QtEndian>
#include <algorithm>
#include <cmath>
#include <memory>
#include <string_view>

namespace kq {
namespace {

// Tells Qt's image reader which kind of picture to expect. Otherwise it would guess the kind from the
// content.
void begin(QImageReader& reader, QBuffer& file, const char* kind) {
    file.open(QIODevice::ReadOnly);
    reader.setDevice(&file);
    reader.setAutoDetectImageFormat(false);
    reader.setFormat(kind);
}

// Removes the text chunks from a PNG. They can be compressed, and Qt would unpack all of them before the
// first pixel: 2 MB of text chunks can become gigabytes.
QByteArray without_texts(const std::string& png) {
    // The length of the signature at the beginning of a PNG. Chunks follow, each with a length, a name of
    // four letters, data and a checksum.
    constexpr std::size_t head = 8;
    QByteArray rest(png.data(), head);
    for (std::size_t at = head; at + 12 <= png.size();) {
        auto length = std::size_t(qFromBigEndian<quint32>(&png[at])) + 12;
        auto part = std::string_view(png).substr(at, length), name = part.substr(4, 4);
        if (name != "tEXt" && name != "zTXt" && name != "iTXt")
            rest.append(part.data(), qsizetype(part.size()));
        at += length;
    }
    return rest;
}

QImage read_picture(const PaintRequest& wanted, const std::string& file) {
    QByteArray bytes = std::string_view(wanted.kind) == "png"
                           ? without_texts(file)
                           : QByteArray::fromRawData(file.data(), qsizetype(file.size()));
    QBuffer buffer(&bytes);
    QImageReader reader;
    begin(reader, buffer, wanted.kind);
    reader.setAutoTransform(true);
    if (wanted.width > 0) {
        QSize most(wanted.width, wanted.height), size = reader.size();
        if (reader.transformation() & QImageIOHandler::TransformationRotate90) most.transpose();
        if (size.width() > most.width() || size.height() > most.height())
            reader.setScaledSize(size.scaled(most, Qt::KeepAspectRatio).expandedTo({1, 1}));
    }
    QImage image = reader.read();
    image.convertTo(image.hasAlphaChannel() ? QImage::Format_ARGB32 : QImage::Format_RGB32);
    return image;
}

// Converts a length in an SVG to pixels. Returns 0 for a percentage, because that depends on where the SVG is
// shown.
double pixels(const RsvgLength& length) {
    constexpr double inch = 96, letter = 16;
    switch (length.unit) {
        case RSVG_UNIT_PERCENT:
            return 0;
        case RSVG_UNIT_PX:
            return length.length;
        case RSVG_UNIT_EM:
            return length.length * letter;
        case RSVG_UNIT_IN:
            return length.length * inch;
        case RSVG_UNIT_CM:
            return length.length * inch / 2.54;
        case RSVG_UNIT_MM:
            return length.length * inch / 25.4;
        case RSVG_UNIT_PT:
            return length.length * inch / 72;
        case RSVG_UNIT_PC:
            return length.length * inch / 6;
        default:  // "ex", and "ch", which newer libraries know
            return length.length * letter / 2;
    }
}

DrawingSize size_of(RsvgHandle* drawing) {
    gboolean has_width = 0, has_height = 0, has_box = 0;
    RsvgLength width{1, RSVG_UNIT_PERCENT}, height = width;
    RsvgRectangle box{};
    rsvg_handle_get_intrinsic_dimensions(drawing, &has_width, &width, &has_height, &height, &has_box, &box);
    has_box = has_box && box.width > 0 && box.height > 0;
    // Returns a length as it is written in the SVG file, for example 50 for "50%". The SVG library returns
    // 0.5 in this case, so percentages are multiplied by 100.
    auto number = [](const RsvgLength& length) {
        return length.length * (length.unit == RSVG_UNIT_PERCENT ? 100 : 1);
    };
    DrawingSize size{number(width), number(height), width.unit, height.unit, pixels(width), pixels(height)};
    // If the width or height is missing, it is calculated as in browsers.
    if (has_box && size.across <= 0 && size.down <= 0) size.across = box.width, size.down = box.height;
    if (has_box && size.across <= 0) size.across = size.down * box.width / box.height;
    if (has_box && size.down <= 0) size.down = size.across * box.height / box.width;
    if (size.across <= 0) size.across = 300;
    if (size.down <= 0) size.down = 150;
    return size;
}

// Draws an SVG at twice its size, so that it is sharp on screens with a high DPI. Pages load the result as a
// PNG. An SVG can consist of noise, which a PNG cannot compress. So the number of pixels is limited:
// otherwise the PNG could be huge.
Painted paint_drawing(const std::string& file) {
    constexpr double smallest = 128, largest = 2000, most_pixels = 1'600'000;
    std::unique_ptr<RsvgHandle, void (*)(void*)> drawing(
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(file.data()), file.size(), nullptr),
        g_object_unref);
    if (!drawing) return {};
    auto size = size_of(drawing.get());
    const double longest = std::max(size.across, size.down);
    double scale = std::clamp(2 * longest, smallest, largest) / longest;
    scale *= std::min(1.0, std::sqrt(most_pixels / (size.across * scale * size.down * scale)));
    auto side = [&](double length) { return std::max(1, int(std::lround(length * scale))); };
    QImage image(side(size.across), side(size.down), QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);

    auto* surface = cairo_image_surface_create_for_data(image.bits(), CAIRO_FORMAT_ARGB32, image.width(),
                                                        image.height(), int(image.bytesPerLine()));
    auto* brush = cairo_create(surface);
    cairo_scale(brush, image.width() / size.across, image.height() / size.down);
    const RsvgRectangle place{0, 0, size.across, size.down};
    bool is_drawn = rsvg_handle_render_document(drawing.get(), brush, &place, nullptr);
    cairo_surface_flush(surface);
    return is_drawn ? Painted{{.drawing = size}, std::move(image)} : Painted();
}

}  // namespace

void load_libraries() {
    // Switch off Qt's memory limit. It is not needed, because the process has its own limit.
    QImageReader::setAllocationLimit(0);
    for (auto kind : {"jpeg", "gif", "webp", "ico"}) {
        QBuffer nothing;
        QImageReader reader;
        begin(reader, nothing, kind);
        reader.canRead();
    }
}

Painted paint(const PaintRequest& wanted, const std::string& file) {
    auto painted = std::string_view(wanted.kind) == "svg" ? paint_drawing(file)
                                                          : Painted{.image = read_picture(wanted, file)};
    painted.head.width = painted.image.width();
    painted.head.height = painted.image.height();
    painted.head.format = painted.image.format();
    return painted;
}

}  // namespace kq
