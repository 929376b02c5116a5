#include "base/text.h"

#include <unistd.h>

#include <QByteArray>
#include <QList>
#include <QString>
#include <QStringDecoder>
#include <charconv>

namespace kq {
namespace {

// Returns the length in bytes of the white-space character at the beginning of `text`; 0 = there is none.
std::size_t leading_space(std::string_view text) {
    auto is = [&](std::string_view bytes) { return text.starts_with(bytes); };
    if (text.empty()) return 0;
    unsigned char first = text[0];
    if (first == ' ' || (first >= 0x09 && first <= 0x0d)) return 1;
    if (is("\xc2\x85") || is("\xc2\xa0")) return 2;
    if (is("\xe1\x9a\x80") || is("\xe2\x80\xa8") || is("\xe2\x80\xa9") || is("\xe2\x80\xaf") ||
        is("\xe2\x81\x9f") || is("\xe3\x80\x80"))
        return 3;
    if (is("\xe2\x80") && text.size() > 2 && (unsigned char)text[2] >= 0x80 && (unsigned char)text[2] <= 0x8a)
        return 3;
    return 0;
}

}  // namespace

std::string_view trim(std::string_view text) {
    while (auto length = leading_space(text)) text.remove_prefix(length);
    while (!text.empty()) {
        std::size_t length = 1;
        while (length < text.size() && length < 3 &&
               ((unsigned char)text[text.size() - length] & 0xc0) == 0x80)
            ++length;
        if (leading_space(text.substr(text.size() - length)) != length) break;
        text.remove_suffix(length);
    }
    return text;
}

std::string lower(std::string_view text) {
    return QString::fromUtf8(text.data(), qsizetype(text.size())).toLower().toStdString();
}

std::string ascii_lower(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (c >= 'A' && c <= 'Z') c = char(c - 'A' + 'a');
    return result;
}

std::string first_characters(std::string_view text, std::size_t count) {
    if (text.size() <= count) return std::string(text);
    std::size_t end = 0;
    for (; end < text.size(); ++end)
        if (((unsigned char)text[end] & 0xc0) != 0x80 && count-- == 0) break;
    return std::string(text.substr(0, end));
}

char32_t first_code_point(std::string_view text) {
    // Qt removes a byte-order mark at the beginning of a text. So `first` is empty if the first character is
    // a byte-order mark.
    auto first = QString::fromStdString(first_characters(text, 1)).toUcs4();
    return first.isEmpty() ? 0 : first.front();
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (;;) {
        auto end = text.find(separator);
        pieces.push_back(text.substr(0, end));
        if (end == text.npos) return pieces;
        text.remove_prefix(end + 1);
    }
}

void replace_all(std::string& text, std::string_view from, std::string_view to) {
    auto found = from.empty() ? text.npos : text.find(from);
    if (found == text.npos) return;
    // Builds a new text, because that is faster. In the old text, each replacement would have to move all
    // text after it.
    std::string result;
    std::size_t done = 0;
    for (; found != text.npos; found = text.find(from, done)) {
        result.append(text, done, found - done).append(to);
        done = found + from.size();
    }
    text = result.append(text, done);
}

std::string strip_bbcode(std::string_view text) {
    static constexpr std::array<std::string_view, 23> tags = {
        "b",     "i",     "u",     "s",     "*",      "hr",      "tr",     "td",
        "th",    "url",   "img",   "size",  "left",   "code",    "list",   "font",
        "color", "right", "quote", "table", "center", "spoiler", "noparse"};
    std::string plain;
    for (std::size_t at = 0, close = 0;;) {
        auto open = text.find('[', at);
        if (open != text.npos && close <= open) close = text.find(']', open);
        if (open == text.npos || close == text.npos) return plain.append(text.substr(at));
        plain.append(text.substr(at, open - at));
        auto tag = text.substr(open + 1, close - open - 1);
        tag.remove_prefix(std::min(tag.find_first_not_of('/'), tag.size()));
        tag = tag.substr(0, 16);  // the first 16 characters are enough: tag names are shorter
        auto name = ascii_lower(tag.substr(0, tag.find_first_of("= ")));
        bool is_known = std::ranges::find(tags, name) != tags.end();
        if (!is_known) plain += '[';
        at = (is_known ? close : open) + 1;
    }
}

std::string percent_encode(std::string_view text) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    for (unsigned char byte : text) {
        bool is_letter = (byte | 32) >= 'a' && (byte | 32) <= 'z', is_digit = byte >= '0' && byte <= '9';
        if (is_letter || is_digit || std::string_view("!'()*-._~").contains(char(byte)))
            encoded += char(byte);
        else
            (encoded += '%') += {digits[byte >> 4], digits[byte & 15]};
    }
    return encoded;
}

std::string percent_decode(std::string_view text) {
    std::string bytes;
    while (!text.empty()) {
        unsigned char byte = text[0];
        std::size_t length = 1;
        if (text.size() > 2 && byte == '%') {
            auto end = std::from_chars(text.data() + 1, text.data() + 3, byte, 16).ptr;
            length = end == text.data() + 3 ? 3 : 1;
            if (length == 1) byte = '%';
        }
        bytes += char(byte);
        text.remove_prefix(length);
    }
    return QString::fromUtf8(bytes).toStdString();
}

std::string base64(std::string_view bytes) {
    return QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size())).toBase64().toStdString();
}

std::optional<std::string> from_base64(std::string_view text) {
    auto decoded =
        QByteArray::fromBase64Encoding(QByteArray::fromRawData(text.data(), qsizetype(text.size())),
                                       QByteArray::AbortOnBase64DecodingErrors);
    if (!decoded) return {};
    return decoded.decoded.toStdString();
}

std::string valid_text(std::string text) {
    if (QByteArrayView(text.data(), qsizetype(text.size())).isValidUtf8()) return text;
    return QString::fromUtf8(text.data(), qsizetype(text.size())).toStdString();
}

std::string latin_text(std::string_view text) {
    return QString::fromLatin1(text.data(), qsizetype(text.size())).toStdString();
}

std::string decode_text(std::string_view file) {
    QByteArrayView bytes(file.data(), qsizetype(file.size()));
    auto encoding = QStringConverter::encodingForData(bytes);
    if (!encoding || encoding == QStringConverter::Utf8) {
        if (file.starts_with("\xef\xbb\xbf")) file.remove_prefix(3);
        return std::string(file);
    }
    return QString(QStringDecoder(*encoding)(bytes)).toStdString();
}

std::string random_hex(std::size_t digits) {
    constexpr std::size_t most_at_once = 256;
    std::string bytes(digits / 2 + 1, '\0');
    for (std::size_t done = 0; done < bytes.size(); done += most_at_once)
        if (::getentropy(&bytes[done], std::min(bytes.size() - done, most_at_once)) != 0) std::abort();
    auto text = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size())).toHex().toStdString();
    text.resize(digits);
    return text;
}

}  // namespace kq
