/*
 * Makes the tray pictures as 32 by 32 images and reads the colour for one of them. The PNG decoded
 * by `tray_base_image` is the `base` of `draw_tray_icon`, which returns it as it is, makes it
 * grey, or ignores it and computes a ball pixel by pixel. The result can then go through
 * `with_red_dot` and `png_of`. The functions share no state, but the pixel loops count on four
 * bytes per pixel with alpha last, the format that `tray_base_image` produces.
 */
#include "features/tray/tray_picture.h"

#include <QBuffer>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "features/pictures/resample.h"

namespace kq {
namespace {

constexpr int side = 32;
constexpr std::string_view usual_talk_colour = "#4cbeff";

int channel(double value) {
    return int(std::clamp(std::round(value), 0.0, 255.0));
}

// Works on its own copy: `scanLine` detaches the shared pixel data, so the caller's icon keeps its
// colours. Alpha stays as it was. With brightness 0.55, a white pixel becomes 0.55 * 255 = 140.25,
// so 140.
QImage in_grey(QImage image, double brightness) {
    for (int y = 0; y < image.height(); ++y) {
        uchar* pixel = image.scanLine(y);
        for (int x = 0; x < image.width(); ++x, pixel += 4)
            if (pixel[3] != 0)
                pixel[0] = pixel[1] = pixel[2] =
                    uchar(channel(brightness * (0.299 * pixel[0] + 0.587 * pixel[1] + 0.114 * pixel[2])));
    }
    return image;
}

// Draws a ball that is lit from above, with a highlight on the left. For smooth edges (anti-aliasing), it is
// drawn at twice its size, with 16 samples for each pixel.
QImage draw_ball(const QColor& colour) {
    constexpr int large = 2 * side, points = 4;
    constexpr double centre = 31.5, radius = 25.6;
    const double channels[] = {double(colour.red()), double(colour.green()), double(colour.blue())};

    QImage ball(large, large, QImage::Format_RGBA8888);
    // A new QImage has undefined content, and the loop below skips the pixels outside the ball.
    ball.fill(Qt::transparent);
    for (int y = 0; y < large; ++y)
        for (int x = 0; x < large; ++x) {
            double sums[3] = {};
            int inside = 0;
            for (int i = 0; i < points * points; ++i) {
                // The samples form a 4 by 4 grid, at offsets 0.125, 0.375, 0.625 and 0.875 in each
                // direction.
                double px = x + (i % points + 0.5) / points, py = y + (i / points + 0.5) / points;
                double distance = std::hypot(px - centre, py - centre);
                if (distance > radius) continue;
                ++inside;
                // `depth` runs from 0 at the top of the ball to 1 at the bottom. The shade is
                // therefore 0.78 at the top edge, 0.86 in the centre and 0.5 at the bottom edge.
                double depth = ((py - centre) / radius + 1) * 0.5;
                double shade = 0.72 + 0.28 * (1 - depth) - 0.22 * std::pow(distance / radius, 2);
                // Falls from 1 at the highlight's centre to 0 at a distance of 10.752. Without
                // `max`, `pow` would get a negative base with a fractional exponent and return
                // NaN.
                double gleam =
                    std::pow(std::max(0.0, 1 - std::hypot(px - 24.332, py - 23.308) / 10.752), 2.8);
                for (int c = 0; c < 3; ++c) {
                    double shaded = channels[c] * shade;
                    sums[c] += shaded + 0.75 * gleam * (255 - shaded);
                }
            }
            if (inside == 0) continue;
            uchar* pixel = ball.scanLine(y) + 4 * x;
            // The colour is the mean of only the samples inside the ball, so an edge pixel is not
            // darkened. Alpha alone carries the coverage: 8 of 16 samples give 127.5, so 128.
            for (int c = 0; c < 3; ++c) pixel[c] = uchar(channel(sums[c] / inside));
            pixel[3] = uchar(channel(inside * 255 / 16.0));
        }

    QImage small(side, side, QImage::Format_RGBA8888);
    small.fill(Qt::transparent);
    for (int y = 0; y < side; ++y)
        for (int x = 0; x < side; ++x) {
            const uchar* upper = ball.constScanLine(2 * y) + 8 * x;
            const uchar* lower = ball.constScanLine(2 * y + 1) + 8 * x;
            const uchar* block[] = {upper, upper + 4, lower, lower + 4};
            double sums[3] = {}, alpha = 0;
            for (const uchar* pixel : block) {
                alpha += pixel[3];
                // Weighting by alpha keeps the black of transparent pixels out of the edge. One
                // opaque pixel of 200 beside three transparent ones gives colour 200 with alpha
                // 64.
                for (int c = 0; c < 3; ++c) sums[c] += pixel[c] * pixel[3];
            }
            if (alpha == 0) continue;
            uchar* pixel = small.scanLine(y) + 4 * x;
            for (int c = 0; c < 3; ++c) pixel[c] = uchar(channel(sums[c] / alpha));
            pixel[3] = uchar(channel(alpha / 4));
        }
    return small;
}

}  // namespace

std::string png_of(const QImage& image) {
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, "PNG");
    return bytes.toStdString();
}

QImage tray_base_image(const std::string& png) {
    QImage image = QImage::fromData(reinterpret_cast<const uchar*>(png.data()), int(png.size()))
                       .convertToFormat(QImage::Format_RGBA8888);
    // Data that cannot be decoded gives a null image, which is returned as it is.
    if (image.isNull() || image.size() == QSize(side, side)) return image;
    return resample(image, {side, side}, lanczos3);
}

QImage draw_tray_icon(const QImage& base, TrayIconKind kind, std::string_view talk_colour) {
    switch (kind) {
        case TrayIconKind::idle:
            break;
        case TrayIconKind::talking:
            return draw_ball(
                parse_hex_colour(talk_colour).value_or(parse_hex_colour(usual_talk_colour).value()));
        case TrayIconKind::mic_muted:
            return in_grey(base, 0.55);
        case TrayIconKind::speaker_muted:
            return in_grey(base, 0.4);
    }
    return base;
}

QImage with_red_dot(QImage icon) {
    QPainter painter(&icon);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(Qt::white, 2));
    painter.setBrush(QColor("#e02b2b"));
    // With half of the pen's width, the dot reaches 7 pixels from (24, 24), so it ends at 31 and
    // just fits into the icon.
    painter.drawEllipse(QPointF(side - 8, side - 8), 6, 6);
    return icon;
}

std::optional<QColor> parse_hex_colour(std::string_view text) {
    text = trim(text);
    while (text.starts_with('#')) text.remove_prefix(1);
    std::string digits(text);
    if (text.size() == 3) digits = {text[0], text[0], text[1], text[1], text[2], text[2]};
    // This check must come before `stoul`, which throws on text without digits and would accept a
    // sign or "0x". Short colours are already doubled here: "4cf" has become "44ccff".
    if (digits.size() != 6 || digits.find_first_not_of("0123456789abcdefABCDEF") != digits.npos) return {};
    return QColor(QRgb(std::stoul(digits, nullptr, 16)));
}

std::string normalize_talk_colour(std::string_view text) {
    text = trim(text);
    // `parse_hex_colour` alone is too lenient: it would accept "####abc", which also has seven
    // characters. A short colour like "#abc" gives the default, too.
    bool is_full = text.size() == 7 && text[0] == '#' && text[1] != '#' && parse_hex_colour(text);
    return is_full ? ascii_lower(text) : std::string(usual_talk_colour);
}

}  // namespace kq
