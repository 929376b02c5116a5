#include "features/pictures/picture_bytes.h"

#include <algorithm>
#include <boost/crc.hpp>
#include <span>

#include "base/text.h"

namespace kq {
namespace {

using namespace std::string_literals;

std::int64_t byte_in(std::string_view bytes, std::size_t at) {  // 0 if `at` is beyond the end
    return at < bytes.size() ? static_cast<unsigned char>(bytes[at]) : 0;
}
// Reads a number in little endian, as GIF, WebP, BMP and ICO write it.
std::int64_t number_in(std::string_view bytes, std::size_t at, std::size_t length) {
    std::int64_t number = 0;
    for (std::size_t i = at + length; i-- > at;) number = number << 8 | byte_in(bytes, i);
    return number;
}
// Reads a number in big endian, as PNG and JPEG write it.
std::int64_t big_number_in(std::string_view bytes, std::size_t at, std::size_t length) {
    std::int64_t number = 0;
    for (std::size_t i = at; i < at + length; ++i) number = number << 8 | byte_in(bytes, i);
    return number;
}

std::int64_t pixels_of_png(std::string_view png) {
    std::size_t at = 8;
    // The chunk with the size should be the first one, but decoders also accept unknown chunks before it.
    while (at + 8 <= png.size() && png.substr(at + 4, 4) != "IHDR")
        at += 12 + std::size_t(big_number_in(png, at, 4));
    auto width = big_number_in(png, at + 8, 4), height = big_number_in(png, at + 12, 4);
    return std::max(width, height) >> 31 ? 0 : width * height;  // the PNG format allows no larger sides
}

// The number of pixels that a decoder has to draw. A progressive JPEG consists of several scans, usually
// about ten, and each scan draws the whole picture again. So a file with far more scans counts as having more
// pixels.
std::int64_t pixels_of_jpeg(std::string_view jpeg) {
    constexpr int usual_scans = 32;
    std::int64_t pixels = 0, scans = 0;
    for (std::size_t at = 2; at < jpeg.size();) {
        at = jpeg.find('\xFF', at);
        at = jpeg.find_first_not_of('\xFF', at);
        if (at == jpeg.npos) break;
        auto part = byte_in(jpeg, at++);
        if (part <= 0x01 || (part >= 0xD0 && part <= 0xD8)) continue;  // a marker without content
        if (part == 0xD9) break;
        if (part == 0xDA) ++scans;
        bool has_size = part >= 0xC0 && part <= 0xCF && part != 0xC4 && part != 0xC8 && part != 0xCC;
        // A JPEG may name several sizes. Decoders use only the first one.
        if (has_size && pixels == 0) pixels = big_number_in(jpeg, at + 3, 2) * big_number_in(jpeg, at + 5, 2);
        at += std::size_t(big_number_in(jpeg, at, 2));
    }
    return pixels * (1 + scans / usual_scans);
}

// The pixels of a BMP. `at` is where its header begins. The height is negative if the lines are stored from
// top to bottom.
std::int64_t pixels_of_bmp(std::string_view bmp, std::size_t at) {
    if (number_in(bmp, at, 4) == 12) return number_in(bmp, at + 4, 2) * number_in(bmp, at + 6, 2);
    auto side = [&](std::size_t place) {
        return std::abs(std::int64_t(std::int32_t(number_in(bmp, place, 4))));
    };
    return side(at + 4) * side(at + 8);
}

// The number of pixels of the largest picture in an ICO file.
std::int64_t pixels_of_ico(std::string_view ico) {
    std::int64_t pixels = 0;
    for (std::size_t i = 0, count = std::size_t(number_in(ico, 4, 2)); i < count; ++i) {
        auto at = std::size_t(number_in(ico, 6 + 16 * i + 12, 4));
        auto picture = ico.substr(std::min(at, ico.size()));
        pixels = std::max(pixels, picture_mime_type(picture) == "image/png" ? pixels_of_png(picture)
                                                                            : pixels_of_bmp(picture, 0) / 2);
    }
    return pixels;
}

struct Gif {
    // The size of the area that contains the GIF's canvas and all its frames, in pixels. A page reserves
    // memory for so many pixels.
    std::int64_t pixels = 0;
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

// Reduces Exif data to the picture's orientation. Returns "" if the data does not contain it.
std::string only_orientation(std::string_view exif) {
    constexpr std::string_view mark("Exif\0\0", 6);
    if (exif.starts_with(mark)) exif.remove_prefix(mark.size());
    const bool is_big = exif.starts_with("MM");
    auto number = [&](std::size_t at, std::size_t length) {
        return std::size_t(is_big ? big_number_in(exif, at, length) : number_in(exif, at, length));
    };
    const auto list = number(4, 4);
    for (std::size_t i = 0, count = number(list, 2); i < count; ++i) {
        constexpr std::size_t orientation = 0x112;
        const auto entry = list + 2 + 12 * i;
        // Stop at the end of the data. The file may claim to have far more EXIF entries, and reading them all
        // would take a minute.
        if (entry >= exif.size()) break;
        if (number(entry, 2) != orientation) continue;
        return "MM\0*\0\0\0\x08"
               "\0\1\1\x12\0\3\0\0\0\1\0"s +
               char(number(entry + 8, 2)) + "\0\0\0\0\0\0"s;
    }
    return "";
}

// Removes the metadata from a JPEG segment, such as the data that cameras and editors have added. Returns the
// rest, which decoders need. `part` begins with the segment's length.
std::string part_of_picture(int kind, std::string_view part) {
    constexpr int app0 = 0xE0, app1 = 0xE1, app15 = 0xEF, comment = 0xFE;
    using namespace std::string_view_literals;
    auto content = part.substr(std::min<std::size_t>(2, part.size()));
    if (kind == app0 && content.starts_with("JFIF\0"sv)) {
        // Keep only the beginning of this segment. After it there may be a thumbnail, which may still show
        // parts of the photo that the user has cut off.
        std::string head(content.substr(0, 12));
        head.resize(14);
        return "\0\x10"s + head;
    }
    if (kind == app0 + 2 && content.starts_with("ICC_PROFILE\0"sv)) return std::string(part);
    if (kind == app0 + 14 && content.starts_with("Adobe")) return std::string(part);
    if (kind != app1 || !content.starts_with("Exif\0\0"sv))
        return (kind >= app0 && kind <= app15) || kind == comment ? "" : std::string(part);
    auto orientation = only_orientation(content);
    return orientation.empty() ? "" : "\0\x22"s + "Exif\0\0"s + orientation;
}

std::string jpeg_without_metadata(std::string jpeg) {
    constexpr int end = 0xD9, scan = 0xDA;
    std::string kept = jpeg.substr(0, 2);
    bool has_picture = false;
    for (std::size_t at = 2;;) {
        at = std::min(jpeg.find_first_not_of('\xFF', jpeg.find('\xFF', at)), jpeg.size());
        if (at == jpeg.size()) break;
        const auto kind = int(byte_in(jpeg, at++));
        if (kind == end) {
            kept += "\xFF\xD9";
            break;
        }
        if (kind <= 0x01 || (kind >= 0xD0 && kind <= 0xD8)) continue;  // a marker without content
        const auto begin = at;
        at = std::min(begin + std::size_t(big_number_in(jpeg, begin, 2)), jpeg.size());
        auto part = part_of_picture(kind, std::string_view(jpeg).substr(begin, at - begin));
        if (part.empty()) continue;
        (kept += {'\xFF', char(kind)}) += part;
        if (kind != scan) continue;
        has_picture = true;
        const auto lines = at;
        while ((at = std::min(jpeg.find('\xFF', at), jpeg.size())) < jpeg.size()) {
            const auto next = byte_in(jpeg, at + 1);
            if (next == 0xFF)
                ++at;
            else if (next == 0 || (next >= 0xD0 && next <= 0xD7))
                at += 2;
            else
                break;
        }
        at = std::min(at, jpeg.size());
        kept.append(jpeg, lines, at - lines);
    }
    return has_picture ? kept : jpeg;
}

bool is_one_of(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

std::string png_without_metadata(std::string png) {
    // The optional chunks that change how the picture looks. The names of all chunks that a decoder must know
    // begin with a capital.
    constexpr std::string_view seen[] = {"acTL", "bKGD", "cHRM", "cICP", "fcTL", "fdAT",
                                         "gAMA", "iCCP", "pHYs", "sBIT", "sRGB", "tRNS"};
    std::string kept = png.substr(0, 8);
    bool has_picture = false;
    for (std::size_t at = kept.size(); at + 8 <= png.size();) {
        const auto chunk = std::string_view(png).substr(at, 12 + std::size_t(big_number_in(png, at, 4)));
        const auto name = chunk.substr(4, 4);
        at += chunk.size();
        if (name == "eXIf") {
            auto orientation = only_orientation(chunk.substr(8));
            if (orientation.empty()) continue;
            const auto content = "eXIf" + orientation;
            boost::crc_32_type sum;
            sum.process_bytes(content.data(), content.size());
            (kept += {0, 0, 0, char(orientation.size())}) += content;
            for (int shift : {24, 16, 8, 0}) kept += char(sum.checksum() >> shift);
        } else if ((name[0] >= 'A' && name[0] <= 'Z') || is_one_of(name, seen)) {
            kept += chunk;
        }
        has_picture |= name == "IDAT";
        if (name == "IEND") break;  // what follows may be the rest of a larger picture that was cropped
    }
    return has_picture ? kept : png;
}

std::string webp_without_metadata(std::string webp) {
    constexpr std::string_view seen[] = {"VP8X", "VP8 ", "VP8L", "ALPH", "ANIM", "ANMF", "ICCP"};
    constexpr char exif_flag = 8, xmp_flag = 4;
    auto length = std::size_t(number_in(webp, 4, 4));  // of all that follows this number
    const auto whole = std::string_view(webp).substr(0, 8 + length);
    std::string kept = webp.substr(0, 12);
    bool has_picture = false;
    char flags = 0;
    for (std::size_t at = kept.size(); at + 8 <= whole.size();) {
        const auto size = std::size_t(number_in(whole, at + 4, 4));
        const auto chunk = whole.substr(at, 8 + size + size % 2);
        const auto name = chunk.substr(0, 4);
        at += chunk.size();
        has_picture |= name == "VP8 " || name == "VP8L" || name == "ANMF";
        if (is_one_of(name, seen)) {
            kept += chunk;
            continue;
        }
        length -= chunk.size();
        auto orientation = name == "EXIF" ? only_orientation(chunk.substr(8)) : "";
        if (orientation.empty()) continue;
        flags = exif_flag;
        (kept += "EXIF"s + char(orientation.size()) + "\0\0\0"s) += orientation;
        length += 8 + orientation.size();
    }
    if (!has_picture) return webp;
    for (std::size_t i = 0; i < 4; ++i) kept[4 + i] = char(length >> 8 * i);
    if (kept.substr(12, 4) == "VP8X" && kept.size() > 20)
        kept[20] = char((kept[20] & ~(exif_flag | xmp_flag)) | flags);
    return kept;
}

}  // namespace

std::string_view picture_mime_type(std::string_view bytes) {
    if (bytes.size() >= 8 && bytes.starts_with("\x89PNG")) return "image/png";
    if (bytes.starts_with("\xFF\xD8\xFF")) return "image/jpeg";
    if (bytes.size() >= 6 && bytes.starts_with("GIF8")) return "image/gif";
    if (bytes.starts_with("RIFF") && bytes.size() >= 12 && bytes.substr(8, 4) == "WEBP") return "image/webp";
    return "";
}

std::string_view picture_format(std::string_view bytes) {
    auto type = picture_mime_type(bytes);
    if (!type.empty()) return type.substr(type.find('/') + 1);
    if (bytes.starts_with("BM")) return "bmp";
    return bytes.starts_with(std::string_view("\0\0\1\0", 4)) ? "ico" : "";
}

std::int64_t pixel_count(std::string_view bytes) {
    auto kind = picture_format(bytes);
    if (kind == "png") return pixels_of_png(bytes);
    if (kind == "jpeg") return pixels_of_jpeg(bytes);
    if (kind == "gif") return read_gif(bytes).pixels;
    if (kind == "webp") return pixels_of_webp(bytes);
    if (kind == "bmp") return pixels_of_bmp(bytes, 14);
    return kind == "ico" ? pixels_of_ico(bytes) : 0;
}

bool is_animated(std::string_view bytes) {
    auto type = picture_mime_type(bytes);
    if (type == "image/gif") return read_gif(bytes).frames > 1;
    if (type == "image/webp")
        return bytes.size() > 20 && bytes.substr(12, 4) == "VP8X" && (bytes[20] & 2) != 0;
    if (type != "image/png") return false;
    for (std::size_t at = 8; at + 8 <= bytes.size(); at += 12 + std::size_t(big_number_in(bytes, at, 4)))
        if (auto chunk = bytes.substr(at + 4, 4); chunk == "acTL" || chunk == "IDAT") return chunk == "acTL";
    return false;
}

bool is_small_enough(std::string_view bytes) {
    return pixel_count(bytes) <= (is_animated(bytes) ? most_moving_pixels : most_small_pixels);
}

std::string without_metadata(std::string picture) {
    auto type = picture_mime_type(picture);
    if (type == "image/jpeg") return jpeg_without_metadata(std::move(picture));
    if (type == "image/png") return png_without_metadata(std::move(picture));
    if (type == "image/webp") return webp_without_metadata(std::move(picture));
    return picture;
}

std::string data_url(std::string_view type, std::string_view bytes) {
    return "data:" + std::string(type) + ";base64," + base64(bytes);
}

}  // namespace kq
