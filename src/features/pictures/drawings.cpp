/*
 * Reads an SVG once as a stream of XML tokens and decides whether it stays within fixed limits. On
 * the way, ids are sorted into those of gradients and those of other elements, and addresses from
 * attributes and style sheets are gathered. The two are compared only after the loop, because a
 * shape may refer to a gradient that is defined further down.
 */
#include "features/pictures/drawings.h"

#include <QRegularExpression>
#include <QXmlStreamReader>
#include <set>

#include "features/pictures/picture_bytes.h"

namespace kq {
namespace {

// A page draws as much within a second or two.
constexpr int most_shapes = 2000, deepest = 100;
constexpr qsizetype most_letters = 5000;

struct References {
    std::set<QString> wanted;  // "#shine"
    std::int64_t pixels = 0;   // of pictures in the drawing
    // Once false, it stays false, and the reading loop stops at its next check.
    bool is_clear = true;

    void add(const QString& address) {
        if (address.startsWith("data:image/", Qt::CaseInsensitive)) {
            auto comma = address.indexOf(',');
            auto picture = QByteArray::fromBase64(address.mid(comma + 1).toLatin1()).toStdString();
            is_clear &= address.left(comma).endsWith("base64") && !picture_type(picture).empty();
            pixels += pixels_of(picture);
        } else if (address.contains('#')) {
            // "other.svg#a" also lands here and fails at the end, because ids are stored in the
            // form "#a".
            wanted.insert(address);
        }
    }
    // What stands in "url(...)". Style sheets may write any letter as a number, and filters need no address.
    // Nor do dashes, of which one line can have a million.
    void add_style(const QString& text) {
        // Matches "stroke-dasharray: 1 2" but not "stroke-dasharray: none".
        static const QRegularExpression dashes(R"(dasharray(?!\s*:\s*none\b))",
                                               QRegularExpression::CaseInsensitiveOption);
        static const QRegularExpression addresses(R"re(url\(\s*["']?([^"')]*))re",
                                                  QRegularExpression::CaseInsensitiveOption);
        is_clear &=
            !text.contains('\\') && !text.contains("filter", Qt::CaseInsensitive) && !text.contains(dashes);
        for (auto found = addresses.globalMatch(text); found.hasNext();)
            add(found.next().captured(1).trimmed());
    }
};

}  // namespace

bool is_plain_drawing(const std::string& svg) {
    QXmlStreamReader reader(QByteArray::fromRawData(svg.data(), qsizetype(svg.size())));
    // An id that a gradient shares with another element is in both sets, and a reference to it is
    // refused.
    std::set<QString> gradients, others;
    References references;
    int shapes = 0, depth = 0;
    qsizetype letters = 0;
    while (!reader.atEnd() && references.is_clear) {
        auto token = reader.readNext();
        // Trimming keeps the indentation between elements from using up the limit.
        if (token == QXmlStreamReader::Characters) letters += reader.text().trimmed().size();
        if (token == QXmlStreamReader::EndElement) --depth;
        if (token != QXmlStreamReader::StartElement) continue;
        if (++shapes > most_shapes || ++depth > deepest) return false;
        auto name = reader.name();
        if (name == u"use") return false;
        bool is_gradient = name == u"linearGradient" || name == u"radialGradient";
        // `name()` leaves out the prefix, so "xlink:href" is handled like "href". Filters and
        // dashes are tested by attribute name, because a value like "5 5" alone would pass
        // `add_style`.
        for (const auto& attribute : reader.attributes()) {
            auto value = attribute.value().toString().trimmed();
            if (attribute.name() == u"id")
                (is_gradient ? gradients : others).insert("#" + value);
            else if (attribute.name() == u"href")
                references.add(value);
            else if (attribute.name() == u"attributeName" && value.endsWith("href"))
                return false;  // it is to change with the time
            else if ((attribute.name() == u"filter" || attribute.name() == u"stroke-dasharray") &&
                     value != "none")
                return false;
            else if (attribute.namespaceUri().isEmpty())
                references.add_style(value);
        }
        if (name == u"style") {
            // This takes the text out of the stream, so style sheets do not count towards
            // `letters`.
            references.add_style(reader.readElementText(QXmlStreamReader::SkipChildElements));
            --depth;  // that has read its end, too
        }
    }
    // XML that is malformed or cut off sets the reader's error and is refused, even if all before
    // it was fine.
    return !reader.hasError() && references.is_clear && letters <= most_letters &&
           references.pixels <= most_small_pixels &&
           std::ranges::all_of(references.wanted, [&](auto& address) {
               return gradients.contains(address) && !others.contains(address);
           });
}

}  // namespace kq
