/*
 * Builds the list of screens and windows that a page can offer for sharing, and converts between a
 * capture target and its text id. list_capture_sources gets the sources from the capture system,
 * which is handed the function that shrinks pictures. It then gives each source an id and a label,
 * and embeds the thumbnail as JPEG and the icon as PNG in base64 data URLs, so the page needs no
 * further request for them. The page later sends an id back, and parse_capture_source_id turns it
 * into a target again or rejects it.
 */
#include "features/media/capture_sources.h"

#include <jpeglib.h>
#include <libyuv/scale_argb.h>

#include <QBuffer>
#include <QImage>
#include <csetjmp>

#include "base/numbers.h"
#include "base/text.h"
#include "base/translations.h"
#include "features/media/picture_message.h"

namespace kq {
namespace {

constexpr PictureSize largest_thumbnail{320, 180};
constexpr int icon_side = 32;

// The box filter averages the source pixels that fall into one target pixel. Rows of the result
// are packed without padding, 4 bytes per pixel, so 320 x 180 takes 230,400 bytes. jpeg_of relies
// on this packing when it computes where a row begins.
Image make_thumbnail(Pixels picture) {
    auto size = fit_picture({picture.width, picture.height}, largest_thumbnail);
    Image small{size.width, size.height, {}};
    small.bytes.resize(std::size_t(size.width) * std::size_t(size.height) * 4);
    libyuv::ARGBScale(picture.first, picture.stride, picture.width, picture.height, small.bytes.data(),
                      4 * size.width, size.width, size.height, libyuv::kFilterBox);
    return small;
}

// Each pixel keeps its own colour (4:4:4): Qt would store one colour for four pixels, and that blurs the
// coloured edges of letters.
std::string jpeg_of(const Image& image) {
    constexpr int quality = 72;
    jpeg_compress_struct jpeg{};
    struct Errors : jpeg_error_mgr {
        std::jmp_buf out;
    } errors;
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg.err = jpeg_std_error(&errors);
    // The default error_exit of libjpeg ends the whole process, so this one jumps back to the
    // setjmp below. The cast works because `err` points to the jpeg_error_mgr part of `errors`.
    errors.error_exit = [](j_common_ptr failed) { std::longjmp(static_cast<Errors*>(failed->err)->out, 1); };
    if (setjmp(errors.out) == 0) {
        jpeg_create_compress(&jpeg);
        // libjpeg allocates this buffer with malloc and replaces it when it gets too small. That
        // is why `bytes` is released with std::free at the end.
        jpeg_mem_dest(&jpeg, &bytes, &size);
        jpeg.image_width = JDIMENSION(image.width);
        jpeg.image_height = JDIMENSION(image.height);
        jpeg.input_components = 4;
        jpeg.in_color_space = JCS_EXT_BGRX;
        // The order matters: the defaults depend on in_color_space, and they overwrite the
        // sampling factors, which are therefore set afterwards.
        jpeg_set_defaults(&jpeg);
        jpeg_set_quality(&jpeg, quality, TRUE);
        jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;
        jpeg_start_compress(&jpeg, TRUE);
        while (jpeg.next_scanline < jpeg.image_height) {
            auto row =
                const_cast<JSAMPROW>(image.bytes.data() + 4 * std::size_t(image.width) * jpeg.next_scanline);
            jpeg_write_scanlines(&jpeg, &row, 1);
        }
        jpeg_finish_compress(&jpeg);
    } else {
        // A failure gives an empty string, and list_capture_sources then leaves out the thumbnail
        // but keeps the source.
        size = 0;
    }
    jpeg_destroy_compress(&jpeg);
    std::string result(reinterpret_cast<char*>(bytes), size);
    std::free(bytes);
    return result;
}

std::string icon_png(const Image& icon) {
    // This QImage uses the icon's bytes without copying them, so `icon` must stay alive until
    // scaled() has made its own picture.
    QImage image(icon.bytes.data(), icon.width, icon.height, QImage::Format_ARGB32);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.scaled(icon_side, icon_side, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
        .convertToFormat(QImage::Format_RGBA8888)
        .save(&buffer, "PNG");
    return bytes.toStdString();
}

// Places count from 0 but labels from 1: place 1 of 2 screens is shown with the number 2. A single
// screen gets a label without a number.
std::string screen_label(std::size_t place, std::size_t count) {
    if (count < 2) return lookup_translation("media.entireScreen");
    return lookup_translation("media.screenNumber", {{"number", std::to_string(place + 1)}});
}

}  // namespace

std::string capture_source_id(CaptureTarget target) {
    return (target.kind == CaptureTarget::screen ? "screen:" : "window:") + std::to_string(target.number) +
           ":0";
}

// Accepts two or three parts. The third must be an integer, but its value is not used: "screen:1"
// and "screen:1:0" both give screen 1. A window handle of 0 is rejected, while screen 0 is valid.
std::optional<CaptureTarget> parse_capture_source_id(std::string_view id) {
    auto parts = split(trim(id), ':');
    if (parts.size() != 2 && parts.size() != 3) return {};
    if (parts.size() == 3 && !parse_integer(trim(parts[2]))) return {};
    auto value = trim(parts[1]);
    if (parts[0] == "screen")
        if (auto place = parse_integer<std::uint32_t>(value))
            return CaptureTarget{CaptureTarget::screen, *place};
    if (parts[0] == "window")
        if (auto handle = parse_integer(value); handle && *handle != 0)
            return CaptureTarget{CaptureTarget::window, *handle};
    return {};
}

Json list_capture_sources(CaptureSystem& system, bool with_thumbnails) {
    auto sources = system.sources(with_thumbnails ? Shrink(make_thumbnail) : Shrink());
    // Counted before the loop, because the label of the first screen already depends on whether
    // there is a second one.
    auto screens = std::size_t(std::ranges::count(
        sources, CaptureTarget::screen, [](const CaptureSource& source) { return source.target.kind; }));
    Json list = Json::array();
    for (auto& source : sources) {
        bool is_screen = source.target.kind == CaptureTarget::screen;
        auto label =
            source.title.empty() ? screen_label(std::size_t(source.target.number), screens) : source.title;
        Json entry{{"id", capture_source_id(source.target)},
                   {"label", label},
                   {"kind", is_screen ? "screen" : "window"}};
        if (source.picture.width > 0)
            if (auto jpeg = jpeg_of(source.picture); !jpeg.empty())
                entry["thumbnail"] = "data:image/jpeg;base64," + base64(jpeg);
        if (source.icon.width > 0) entry["icon"] = "data:image/png;base64," + base64(icon_png(source.icon));
        list.push_back(std::move(entry));
    }
    return list;
}

}  // namespace kq
