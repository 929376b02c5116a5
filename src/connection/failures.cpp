/*
 * Turns a server's "error" line into an Error and sorts login refusals into the failure kinds.
 * server_error fills in the text, number and detail. login_failure then tries the number, and
 * falls back to words in the text. is_retryable looks only at the kind, which server_error does
 * not set.
 */
#include "connection/failures.h"

#include <QString>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::int64_t level_too_low = 519;

std::string_view kind_of_number(std::int64_t number) {
    switch (number) {
        case 520:
            return failure::password;
        case 768:  // unknown
        case 777:  // full
        case 781:  // wrong password
            return failure::channel;
        case insufficient_permissions:
            return failure::not_allowed;
        case 3329:
        case 3331:  // for flooding
            return failure::banned;
        default:
            return {};
    }
}

// Finds the word only where no letter or digit touches it. QString makes this work for letters
// outside ASCII too.
bool has_word(const std::string& text, const char* word) {
    auto letters = QString::fromStdString(text);
    auto length = qsizetype(std::string_view(word).size());
    auto is_letter = [&](qsizetype at) {
        return at >= 0 && at < letters.size() && letters[at].isLetterOrNumber();
    };
    // Each search starts one past the last hit: in "urban ban", the hit at 2 follows a letter, so
    // the one at 6 counts.
    for (qsizetype at = -1; (at = letters.indexOf(word, at + 1)) >= 0;)
        if (!is_letter(at - 1) && !is_letter(at + length)) return true;
    return false;
}

std::string_view kind_of_words(const std::string& text) {
    auto lowered = ascii_lower(text);
    auto speaks_of = [&](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(words, [&](auto word) { return lowered.contains(word); });
    };
    if (text == "forum identity rejected") return failure::forum_identity;
    // Must come before the password check, so that "invalid channel password" counts as a channel
    // failure.
    if (speaks_of({"channel"})) return failure::channel;
    if (speaks_of({"banned", "flood ban", "flooding too much"}) || has_word(lowered, "ban"))
        return failure::banned;
    if (speaks_of({"password", "passwort"})) return failure::password;
    if (speaks_of({"kicked", "blacklist", "forbidden", "invalid identity", "permission"}))
        return failure::not_allowed;
    return {};
}

}  // namespace

Error server_error(const PropertyMap& line) {
    auto value = [&](const char* key) {
        auto found = line.find(key);
        return found == line.end() ? std::string() : found->second;
    };
    Error error{.text = value("msg"),
                .server_code = parse_integer<std::int64_t>(value("id")).value_or(0),
                .detail = value("extra_msg")};
    // Here the detail is the demanded level, so return before it is appended to the text.
    if (error.server_code == level_too_low) {
        auto level = required_security_level(error);
        error.text = level ? "Server verlangt Identitäts-Sicherheitslevel " + std::to_string(*level)
                           : "Server konnte die Identität nicht validieren";
        return error;
    }
    if (error.text.empty()) error.text = "error " + value("id");
    // "no access" with the detail "guests" becomes "no access (guests)".
    if (!error.detail.empty()) error.text += " (" + error.detail + ")";
    return error;
}

std::string_view login_failure(const Error& refusal) {
    auto kind = kind_of_number(refusal.server_code);
    return kind.empty() ? kind_of_words(refusal.text) : kind;
}

// An empty or unknown kind counts as retryable.
bool is_retryable(const Error& failure) {
    return failure.kind != failure::password && failure.kind != failure::banned &&
           failure.kind != failure::not_allowed;
}

std::optional<int> required_security_level(const Error& failure) {
    if (failure.server_code != level_too_low) return {};
    // The 8-bit type limits the level to 0 to 255.
    return parse_integer<std::uint8_t>(failure.detail);
}

}  // namespace kq
