#include "session/refusals.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"
#include "base/translations.h"

namespace kq {
namespace {

constexpr std::int64_t level_too_low = 519, right_missing = 2568;

struct Meaning {
    std::int64_t number;  // the server's error number; 0 = the error is only recognised by `words`
    // words of the server's text, in lower case without punctuation; "" = only recognised by `number`
    std::string_view words;
    std::string_view kind;
    // The translation key of our own text for this error. Pages show our text if the server's text has
    // exactly the words in `words`. Upper case and punctuation do not matter.
    std::string_view key;
};

// The meanings of the errors that servers send. The program first searches for the row with the server's
// error number. But some servers use other numbers. If there is no such row, the program uses the first row
// whose words are in the server's text.
constexpr Meaning meanings[] = {
    {520, "invalid server password", refusal::password, "refusal.serverPassword"},
    {768, "invalid channelid", refusal::channel, "refusal.channelUnknown"},
    {777, "channel maxclient or maxfamily reached", refusal::channel, "refusal.channelFull"},
    {781, "invalid channel password", refusal::channel_password, "refusal.channelPassword"},
    {1281, "database empty result set", refusal::nothing_there, "refusal.nothingThere"},
    {1283, "", refusal::nothing_changed, ""},
    {2051, "file not found", refusal::file_missing, "refusal.fileMissing"},
    {2560, "invalid group id", refusal::group_unknown, "refusal.groupUnknown"},
    {4864, "", refusal::group_unknown, ""},
    {right_missing, "insufficient client permissions", refusal::not_allowed, "refusal.notAllowed"},
    {3329, "connection failed you are banned", refusal::banned, "refusal.banned"},
    {3331, "", refusal::banned, ""},
    {level_too_low, "", "", ""},

    {0, "query account already exists", refusal::name_taken, ""},
    {0, "query already exists", refusal::name_taken, ""},
    {0, "database duplicate entry", refusal::exists, "refusal.duplicate"},
    {0, "token unknown", refusal::privilege_key, "refusal.tokenUnknown"},
    {0, "access to default group is forbidden", "", "refusal.groupDefault"},
    {0, "default channel cannot be deleted", "", "refusal.channelIsDefault"},
    {0, "client is already member of group", "", "refusal.groupMember"},
    {0, "channel name is already in use", "", "refusal.channelNameTaken"},
    {0, "nickname is already in use", "", "refusal.nicknameTaken"},
    {0, "invalid parameter size", "", "refusal.length"},
    {0, "invalid parameter", "", "refusal.parameter"},
    {0, "invalid permission id", "", "refusal.permissionUnknown"},
    {0, "file already exists", refusal::file_present, "refusal.fileExists"},
    {0, "channel not empty", "", "refusal.channelNotEmpty"},
    {0, "playlist is full", "", "refusal.playlistFull"},
    {0, "invalid playlist id", "", "refusal.playlistUnknown"},
    {0, "client is online", "", "refusal.personOnline"},
    {0, "invalid clientid", refusal::person_unknown, "refusal.personUnknown"},
    {0, "server is full", "", "refusal.serverFull"},

    {0, "forum identity rejected", refusal::forum_identity, ""},
    {0, "database empty", refusal::nothing_there, ""},
    {0, "empty result", refusal::nothing_there, ""},
    {0, "no results", refusal::nothing_there, ""},
    {0, "sql empty", refusal::nothing_there, ""},
    {0, "duplicate", refusal::exists, ""},
    {0, "invalid privilege key", refusal::privilege_key, ""},
    {0, "token invalid", refusal::privilege_key, ""},
    {0, "invalid token", refusal::privilege_key, ""},
    {0, "invalid file path", refusal::file_missing, ""},
    {0, "channel", refusal::channel, ""},
    {0, "banned", refusal::banned, ""},
    {0, " ban ", refusal::banned, ""},
    {0, "antiflood", refusal::banned, ""},
    {0, "flooding too much", refusal::banned, ""},
    {0, "password", refusal::password, ""},
    {0, "passwort", refusal::password, ""},
    {0, "kicked", refusal::unwelcome, ""},
    {0, "blacklist", refusal::unwelcome, ""},
    {0, "forbidden", refusal::unwelcome, ""},
    {0, "invalid identity", refusal::unwelcome, ""},
    {0, "permission", refusal::not_allowed, ""},
};

// Returns the words of a text in lower case and without punctuation, with one space before and after each
// word: " like this one ".
std::string plain_words(std::string_view text) {
    std::string words = " ";
    for (char letter : ascii_lower(text) + ' ') {
        bool is_letter = letter < 0 || std::isalnum(letter);
        if (is_letter || words.back() != ' ') words += is_letter ? letter : ' ';
    }
    return words;
}

}  // namespace

Error refusal_error(std::string text, std::int64_t number) {
    auto words = plain_words(text);
    auto row = std::ranges::find_if(
        meanings, [&](auto& meaning) { return !meaning.key.empty() && meaning.words == trim(words); });
    Error error{.text = std::move(text),
                .server_code = number,
                .key = std::string(row == std::end(meanings) ? "" : row->key)};
    error.kind = refusal_kind(error);
    return error;
}

Error server_error(const PropertyMap& line) {
    constexpr std::size_t longest_reason = 2000;  // limited, because pages show the whole text
    auto value = [&](const char* key) {
        auto found = line.find(key);
        return found == line.end() ? std::string() : first_characters(found->second, longest_reason);
    };
    auto error = refusal_error(value("msg"), parse_integer<std::int64_t>(value("id")).value_or(0));
    error.detail = value("extra_msg");
    error.missing_permission = parse_integer<std::int64_t>(value("failed_permid")).value_or(0);
    if (error.server_code == level_too_low) {
        auto level = required_security_level(error);
        return level ? reworded(error, "failure.levelNeeded", {{"level", std::to_string(*level)}})
                     : reworded(error, "failure.identityRefused");
    }
    if (error.text.empty()) error.text = "error " + value("id");
    if (error.detail.empty()) return error;
    error = reworded(error, "failure.detailed", {{"failure", error}, {"detail", error.detail}});
    // Some servers send the reason of an error only in "extra_msg". The error's text now contains this
    // reason, too, so determine the kind of the error again.
    error.kind = refusal_kind(error);
    return error;
}

std::string_view refusal_kind(const Error& error) {
    if (!error.server_code) return {};
    auto row = std::ranges::find(meanings, error.server_code, &Meaning::number);
    if (row == std::end(meanings))
        row = std::ranges::find_if(meanings, [words = plain_words(error.text)](auto& meaning) {
            return !meaning.words.empty() && words.contains(meaning.words);
        });
    return row == std::end(meanings) ? std::string_view() : row->kind;
}

bool says_permission_is_missing(const Error& error) {
    return error.missing_permission > 0 || error.server_code == right_missing;
}

bool says_empty(const Error& error) {
    constexpr std::int64_t numbers[] = {795, 1282};
    return std::ranges::count(numbers, error.server_code) || refusal_kind(error) == refusal::nothing_there;
}

Words permission_words(const std::string& name) {
    Words words(name);
    if (auto key = "permission." + name; german_text(key, {}) != key) words.key = key;
    return words;
}

std::optional<int> required_security_level(const Error& error) {
    if (error.server_code != level_too_low) return {};
    return parse_integer<std::uint8_t>(error.detail);
}

}  // namespace kq
