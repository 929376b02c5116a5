#include "features/link_previews/page_head.h"

#include <QString>
#include <QUrl>
#include <charconv>
#include <map>

#include "base/text.h"
#include "base/web_address.h"

namespace kq {
namespace {

constexpr std::string_view blanks = "\t\n\f\r ";

using Texts = std::map<std::string, std::string>;

std::string_view take_until(std::string_view& text, std::string_view ends) {
    auto piece = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(piece.size());
    return piece;
}

void skip(std::string_view& text, std::string_view what) {
    text.remove_prefix(std::min(text.find_first_not_of(what), text.size()));
}

std::string_view take_value(std::string_view& tag) {
    if (!tag.starts_with('"') && !tag.starts_with('\'')) return take_until(tag, blanks);
    auto quote = tag.substr(0, 1);
    tag.remove_prefix(1);
    auto value = take_until(tag, quote);
    if (!tag.empty()) tag.remove_prefix(1);
    return value;
}

// Of several attributes with the same name the first counts, as in a browser.
Texts read_attributes(std::string_view tag) {
    Texts attributes;
    take_until(tag, blanks);
    for (skip(tag, "\t\n\f\r /"); !tag.empty(); skip(tag, "\t\n\f\r /")) {
        auto name = ascii_lower(take_until(tag, "\t\n\f\r /="));
        std::string_view value;
        skip(tag, blanks);
        if (tag.starts_with('=')) {
            tag.remove_prefix(1);
            skip(tag, blanks);
            value = take_value(tag);
        }
        if (!name.empty()) attributes.emplace(name, value);
    }
    return attributes;
}

std::string plain_text(std::string_view html) {
    return std::string(trim(decode_html_entities(html)));
}

// The contents of all <meta> tags, by their "property" or "name".
Texts read_meta_tags(std::string_view html, std::string_view lower_head) {
    Texts found;
    std::size_t at = 0;
    while ((at = lower_head.find("<meta", at)) != lower_head.npos) {
        auto end = html.find('>', at);
        if (end == html.npos) break;
        auto attributes = read_attributes(html.substr(at, end - at));
        at = end;
        auto key = attributes.find("property");
        if (key == attributes.end()) key = attributes.find("name");
        auto content = attributes.find("content");
        if (key != attributes.end() && content != attributes.end())
            found.emplace(ascii_lower(key->second), plain_text(content->second));
    }
    return found;
}

std::string read_title(std::string_view html, std::string_view lower_html, std::string_view lower_head) {
    auto tag = lower_head.find("<title");
    auto begin = tag == html.npos ? tag : html.find('>', tag);
    auto end = begin == html.npos ? begin : lower_html.find("</title", begin);
    return end == html.npos ? "" : plain_text(html.substr(begin + 1, end - begin - 1));
}

std::string first_of(const Texts& texts, std::initializer_list<const char*> keys) {
    for (const char* key : keys)
        if (auto found = texts.find(key); found != texts.end() && !found->second.empty())
            return found->second;
    return "";
}

std::string picture_address(const QUrl& page, const std::string& reference) {
    QUrl address = read_address(reference);
    if (address.isEmpty()) return "";
    address = page.resolved(address);
    return is_web_address(address) ? address.toEncoded().toStdString() : "";
}

std::string site_name(const QUrl& page) {
    QString host = page.host();
    while (host.startsWith("www.")) host.remove(0, 4);
    return host.toStdString();
}

std::string character(std::string_view name) {
    constexpr std::pair<std::string_view, const char*> names[] = {{"lt", "<"},   {"gt", ">"},  {"quot", "\""},
                                                                  {"apos", "'"}, {"amp", "&"}, {"nbsp", " "}};
    for (auto [known, text] : names)
        if (name == known) return text;
    if (!name.starts_with('#')) return "";
    name.remove_prefix(1);
    int base = name.starts_with('x') || name.starts_with('X') ? 16 : 10;
    if (base == 16) name.remove_prefix(1);
    if (name.starts_with('+')) name.remove_prefix(1);
    std::uint32_t code = 0;
    auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), code, base);
    bool is_character = code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
    if (error != std::errc() || end != name.data() + name.size() || !is_character) return "";
    char32_t one = code;
    return QString::fromUcs4(&one, 1).toStdString();
}

}  // namespace

std::string decode_html_entities(std::string_view text) {
    constexpr std::size_t longest = 12;  // length of an entity with "&" and ";"
    std::string decoded;
    while (!text.empty()) {
        decoded += take_until(text, "&");
        if (text.empty()) break;
        auto end = text.substr(0, longest).find(';');
        auto replacement = end == text.npos ? "" : character(text.substr(1, end - 1));
        decoded += replacement.empty() ? "&" : replacement;
        text.remove_prefix(replacement.empty() ? 1 : end + 1);
    }
    return decoded;
}

std::string clean_preview_text(std::string_view text, std::size_t limit) {
    auto line = QString::fromUtf8(text.data(), qsizetype(text.size())).simplified().toStdString();
    return first_characters(line, limit) == line ? line : first_characters(line, limit - 1) + "…";
}

Json scan_link_preview(std::string_view html, const std::string& address) {
    const std::string lower_html = ascii_lower(html);
    const auto lower_head = std::string_view(lower_html).substr(0, lower_html.find("</head>"));
    const QUrl page = read_address(address);
    const Texts meta = read_meta_tags(html, lower_head);

    auto title = first_of(meta, {"og:title", "twitter:title"});
    if (title.empty()) title = read_title(html, lower_html, lower_head);
    auto site = first_of(meta, {"og:site_name"});
    if (site.empty()) site = site_name(page);
    auto picture = first_of(meta, {"og:image:secure_url", "og:image", "twitter:image", "twitter:image:src"});
    auto description = first_of(meta, {"og:description", "twitter:description", "description"});
    return {{"url", page.toEncoded().toStdString()},
            {"title", clean_preview_text(title, 160)},
            {"description", clean_preview_text(description, 300)},
            {"image", picture_address(page, picture)},
            {"siteName", clean_preview_text(site, 80)}};
}

}  // namespace kq
