#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kq {

// All texts are UTF-8. The ASCII functions do not change bytes that are not valid UTF-8.

std::string_view trim(std::string_view text);    // removes Unicode white space at both ends
std::string lower(std::string_view text);        // for all Unicode letters
std::string ascii_lower(std::string_view text);  // only for A to Z
// the first `count` characters of the text; never cuts a code point into pieces
std::string first_characters(std::string_view text, std::size_t count);
char32_t first_code_point(std::string_view text);                            // 0 for an empty text
std::vector<std::string_view> split(std::string_view text, char separator);  // "" returns one empty piece
void replace_all(std::string& text, std::string_view from, std::string_view to);
std::string strip_bbcode(std::string_view text);    // without "[b]", "[url=...]" and the like
std::string percent_encode(std::string_view text);  // like `encodeURIComponent` in pages
std::string percent_decode(std::string_view text);  // invalid UTF-8 becomes U+FFFD
std::string base64(std::string_view bytes);
std::string valid_text(std::string text);        // invalid UTF-8 becomes U+FFFD
std::string latin_text(std::string_view text);   // from Latin-1, which older programs write
std::string decode_text(std::string_view file);  // UTF-8, or UTF-16 with a byte-order mark, which is dropped
std::string random_hex(std::size_t digits);      // cryptographically secure
std::optional<std::string> from_base64(std::string_view text);  // none = not valid Base64

}  // namespace kq
