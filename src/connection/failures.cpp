#include "connection/failures.h"

#include <QString>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view level_word = "Sicherheitslevel";

bool contains_any(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](auto word) { return text.contains(word); });
}

std::string_view take_digits(std::string_view& text) {
    auto end = std::min(text.find_first_not_of("0123456789"), text.size());
    auto digits = text.substr(0, end);
    text.remove_prefix(end);
    return digits;
}

// The number in "... ban expires in 30 seconds"; as large as it gets when it is larger than that.
std::optional<std::uint64_t> ban_expiry(std::string_view text, std::string_view unit) {
    constexpr std::string_view words = "ban expires in";
    auto at = text.find(words);
    if (at == text.npos) return {};
    text = trim(text.substr(at + words.size()));
    auto digits = take_digits(text);
    if (digits.empty() || !trim(text).starts_with(unit)) return {};
    return parse_integer<std::uint64_t>(digits).value_or(std::numeric_limits<std::uint64_t>::max());
}

}  // namespace

bool is_retryable_failure(std::string_view text) {
    auto lowered = ascii_lower(text);
    if (contains_any(lowered, {"kicked", "banned", "blacklist", "forbidden", "invalid identity", "permission",
                               "password", "3331", "flood ban", "flooding too much"}))
        return false;
    // "ban" as a word of its own
    auto letters = QString::fromStdString(lowered);
    auto is_word = [&](qsizetype at) {
        return at >= 0 && at < letters.size() && letters[at].isLetterOrNumber();
    };
    for (qsizetype at = -1; (at = letters.indexOf("ban", at + 1)) >= 0;)
        if (!is_word(at - 1) && !is_word(at + 3)) return false;
    return true;
}

std::chrono::seconds ban_reconnect_delay(std::string_view text) {
    auto lowered = lower(text);
    if (!contains_any(lowered, {"3331", "flood ban", "flooding too much", "you are banned"})) return {};
    constexpr std::uint64_t century = 3'155'760'000;  // a server may say anything; timers end somewhere
    if (auto minutes = ban_expiry(lowered, "minute"))
        return std::chrono::seconds(std::min(*minutes, century / 60) * 60 + 15);
    if (auto seconds = ban_expiry(lowered, "second"))
        return std::chrono::seconds(std::min(*seconds, century) + 5);
    return std::chrono::seconds(600);
}

std::optional<int> required_security_level(std::string_view text) {
    auto at = text.find(level_word);
    if (at == text.npos) return {};
    text = trim(text.substr(at + level_word.size()));
    return parse_integer<std::uint8_t>(take_digits(text));
}

}  // namespace kq
