#include "base/clean_text.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <QString>
#include <algorithm>

#include "base/text.h"

namespace kq {
namespace {

constexpr int most_marks = 4;  // combining marks on one letter; Hebrew needs up to four
constexpr char32_t no_joiner = 0x200c, joiner = 0x200d, black_flag = 0x1f3f4, empty_braille = 0x2800;

bool is_tag(char32_t c) {
    return c >= 0xe0020 && c <= 0xe007f;
}

// Whether an invisible character is needed because it changes how the characters next to it look.
bool is_needed(char32_t before, char32_t c, char32_t after) {
    auto is = [](char32_t each, UProperty property) { return u_hasBinaryProperty(UChar32(each), property); };
    if (c >= 0xfe00 && c <= 0xfe0f) return is(before, UCHAR_EMOJI);
    // some flags, like that of Scotland, end with invisible tags
    if (is_tag(c)) return before == black_flag || is_tag(before);
    if (c != joiner && c != no_joiner) return false;
    // the combining class of the virama, a sign in Indian scripts; an invisible joiner after a virama
    // determines whether two letters are joined
    constexpr int virama = 9;
    if (u_getCombiningClass(UChar32(before)) == virama) return true;
    if (c == joiner)
        return is(after, UCHAR_EXTENDED_PICTOGRAPHIC) &&
               (is(before, UCHAR_EMOJI) || before == 0xfe0f || is_tag(before));
    auto joins = [](char32_t letter, UJoiningType side) {
        auto type = u_getIntPropertyValue(UChar32(letter), UCHAR_JOINING_TYPE);
        return type == U_JT_DUAL_JOINING || type == side;
    };
    return joins(before, U_JT_LEFT_JOINING) && joins(after, U_JT_RIGHT_JOINING);
}

// Removes combining marks if a letter has too many. They would cover the lines above and below, which may be
// other people's messages.
std::string without_piles(std::string text) {
    if (std::ranges::all_of(text, [](unsigned char c) { return c < 0xcc; })) return text;
    std::string kept;
    int marks = 0;
    for (std::int32_t at = 0, size = std::int32_t(text.size()); at < size;) {
        auto start = at;
        UChar32 letter = 0;
        U8_NEXT(text.data(), at, size, letter);
        marks = letter >= 0 && u_getCombiningClass(letter) != 0 ? marks + 1 : 0;
        if (marks <= most_marks) kept.append(text, std::size_t(start), std::size_t(at - start));
    }
    return kept;
}

}  // namespace

std::string clean_line(std::string_view text) {
    std::string kept;
    kept.reserve(text.size());
    while (!text.empty()) {
        auto starts = [&](std::string_view lead, char first, char last) {
            return text.size() > lead.size() && text.starts_with(lead) && text[lead.size()] >= first &&
                   text[lead.size()] <= last;
        };
        bool is_control = (text[0] >= 0 && text[0] < ' ') || text[0] == 0x7f;
        if (is_control) {
            if (text[0] == '\n' || text[0] == '\t') kept += ' ';
            text.remove_prefix(1);
        } else if (starts("\xc2", '\x80', '\x9f') || text.starts_with("\u061c")) {
            text.remove_prefix(2);
        } else if (starts("\xe2\x80", '\x8e', '\x8f') || starts("\xe2\x80", '\xa8', '\xae') ||
                   starts("\xe2\x81", '\xa6', '\xa9')) {
            text.remove_prefix(3);
        } else {
            kept += text[0];
            text.remove_prefix(1);
        }
    }
    return without_piles(std::move(kept));
}

std::string safe_file_name(std::string_view file) {
    auto name = clean_line(file.substr(file.rfind('/') + 1));
    std::ranges::replace(name, '"', '\'');  // file dialogs take the text behind a " for the whole name
    return name.starts_with('.') ? "_" + name.substr(std::min(name.find_first_not_of('.'), name.size()))
                                 : name;
}

std::string person_name(std::string_view text) {
    auto name = clean_line(text);
    if (std::ranges::all_of(name, [](char c) { return c > ' ' && c < 0x7f; })) return name;
    auto letters = QString::fromStdString(name).toStdU32String();
    std::u32string seen;
    for (std::size_t i = 0; i < letters.size(); ++i) {
        auto c = letters[i];
        auto before = seen.empty() ? U'\0' : seen.back(),
             after = i + 1 < letters.size() ? letters[i + 1] : U'\0';
        if (u_isUWhiteSpace(UChar32(c)) || c == empty_braille) {
            if (before != U' ') seen += U' ';
        } else if (!u_hasBinaryProperty(UChar32(c), UCHAR_DEFAULT_IGNORABLE_CODE_POINT) ||
                   is_needed(before, c, after)) {
            seen += c;
        }
    }
    return std::string(trim(QString::fromStdU32String(seen).toStdString()));
}

std::string clean_property(std::string_view key, const std::string& value) {
    for (auto persons : {"client_nickname", "invokername", "sender_name", "clname"})
        if (key == persons) return person_name(value);
    return key.ends_with("name") ? clean_line(value) : value;
}

}  // namespace kq
