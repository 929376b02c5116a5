#include "base/translations.h"

#include <QList>
#include <QString>
#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "base/json.h"
#include "base/text.h"

// The files in locales/, see CMakeLists.txt.
#define EACH_LOCALE(DO) DO(de) DO(en) DO(nl) DO(pt) DO(hu) DO(es) DO(ru) DO(be) DO(fa) DO(it) DO(tr) DO(pl)
#define DECLARE_LOCALE(code) extern "C" const char kq_locale_##code[], kq_locale_##code##_end[];
EACH_LOCALE(DECLARE_LOCALE)

namespace kq {
namespace {

struct Language {
    std::string_view code;
    // names and flag of the language, in lower case; used by `resolve_language`
    std::vector<std::string_view> names;
};

const std::array<Language, 12> languages{{
    {"en", {"english", "🇬🇧"}},
    {"de", {"deutsch", "🇩🇪"}},
    {"nl", {"niederländisch", "dutch", "🇳🇱"}},
    {"pt", {"portugiesisch", "portuguese", "🇵🇹"}},
    {"hu", {"ungarisch", "hungarian", "🇭🇺"}},
    {"es", {"spanisch", "spanish", "🇪🇸"}},
    {"ru", {"russisch", "russian", "🇷🇺"}},
    {"be", {"belarusian", "belarusisch", "беларус", "🇧🇾"}},
    {"fa", {"persian", "farsi", "persisch", "فارسی", "🇮🇷"}},
    {"it", {"italienisch", "italian", "🇮🇹"}},
    {"tr", {"türkisch", "turkish", "🇹🇷"}},
    {"pl", {"polnisch", "polish", "🇵🇱"}},
}};

bool is_supported(std::string_view code) {
    return std::ranges::any_of(languages, [&](const Language& language) { return language.code == code; });
}

std::mutex locale_lock;
std::string chosen_locale;

using Table = std::map<std::string, std::string, std::less<>>;

Table read_table(std::string_view document) {
    Table table;
    Json texts = parse_json(document).value_or(Json::object());
    for (auto& [key, text] : texts.items())
        if (text.is_string()) table.emplace(key, text.get<std::string>());
    return table;
}

// Returns the texts of a language. They are loaded at the first call.
const Table& texts_of(std::string_view language) {
#define NAME_LOCALE(code) {#code, {kq_locale_##code, kq_locale_##code##_end}},
    static const std::map<std::string_view, std::string_view> documents{EACH_LOCALE(NAME_LOCALE)};
    static std::mutex lock;
    static std::map<std::string_view, Table> tables;
    const std::lock_guard hold(lock);
    auto document = documents.find(language);
    auto [table, is_new] = tables.try_emplace(document->first);
    if (is_new) table->second = read_table(document->second);
    return table->second;
}

std::string_view find_text(std::string_view key) {
    for (const std::string& language : {current_locale(), std::string("en"), std::string("de")}) {
        const Table& texts = texts_of(language);
        if (auto entry = texts.find(key); entry != texts.end()) return entry->second;
    }
    return key;
}

bool is_placeholder_name(std::string_view text) {
    auto characters = QString::fromUtf8(text.data(), qsizetype(text.size())).toUcs4();
    return !characters.empty() &&
           std::ranges::all_of(characters, [](uint c) { return QChar::isLetterOrNumber(c) || c == '_'; });
}

using Values = std::span<const std::pair<std::string_view, std::string_view>>;

std::vector<std::pair<std::string_view, std::string_view>> texts_in(const WordValues& values) {
    std::vector<std::pair<std::string_view, std::string_view>> texts;
    for (auto& [name, words] : values) texts.emplace_back(name, words.text);
    return texts;
}

// Replaces the placeholders of a text by their values. `isolates` is true for languages that are written from
// right to left. Names and addresses in such a text often run from left to right. So Unicode marks are added
// around each value, which keep its direction.
std::string fill(std::string_view rest, Values values, bool isolates) {
    std::string result;
    for (;;) {
        auto open = rest.find('{');
        result += rest.substr(0, open);
        if (open == rest.npos) return result;
        rest.remove_prefix(open + 1);
        auto name = rest.substr(0, rest.find('}'));
        auto value = std::ranges::find(values, name, [](auto& pair) { return pair.first; });
        if (name.size() == rest.size() || !is_placeholder_name(name) || value == values.end()) {
            result += '{';
            continue;
        }
        if (isolates) result += "\u2068";
        result += value->second;
        if (isolates) result += "\u2069";
        rest.remove_prefix(name.size() + 1);
    }
}

}  // namespace

std::string lookup_translation(std::string_view key,
                               std::initializer_list<std::pair<std::string_view, std::string_view>> values) {
    return fill(find_text(key), values, is_right_to_left());
}

std::string german_text(std::string_view key, const WordValues& values) {
    const Table& texts = texts_of("de");
    auto text = texts.find(key);
    return fill(text == texts.end() ? key : std::string_view(text->second), texts_in(values), false);
}

Words translated_words(std::string_view key, WordValues values) {
    Words words(fill(find_text(key), texts_in(values), is_right_to_left()));
    words.key = key;
    words.values = std::move(values);
    return words;
}

std::string say(const Words& words) {
    if (words.key.empty()) return words.text;
    WordValues values;
    for (auto& [name, value] : words.values) values.emplace_back(name, say(value));
    return translated_words(words.key, std::move(values)).text;
}

std::string current_locale() {
    {
        std::lock_guard lock(locale_lock);
        if (!chosen_locale.empty()) return chosen_locale;
    }
    return normalise_language_code(system_locale());
}

bool is_right_to_left() {
    return current_locale() == "fa";
}

void set_locale(std::string_view language) {
    auto code = normalise_language_code(language);
    std::lock_guard lock(locale_lock);
    chosen_locale = std::move(code);
}

std::string system_locale() {
    auto value = [](const char* name) {
        const char* text = std::getenv(name);
        return std::string(text ? text : "");
    };
    // Check the environment variables for the language in the same order as the system's own programs.
    // LANGUAGE is a list of languages and overrides the other variables.
    auto locale = value("LC_ALL");
    if (locale.empty()) locale = value("LC_MESSAGES");
    if (locale.empty()) locale = value("LANG");
    auto preferred = value("LANGUAGE");
    bool is_plain = locale == "C" || locale == "POSIX" || locale.starts_with("C.");
    if (!preferred.empty() && !is_plain) {
        auto wanted = split(preferred, ':');
        auto known = std::ranges::find_if(wanted, [](std::string_view each) {
            return is_supported(ascii_lower(each.substr(0, each.find_first_of("-_.@"))));
        });
        locale = known == wanted.end() ? wanted.front() : *known;
    }
    return locale.empty() ? "de-DE" : locale;
}

std::string normalise_language_code(std::string_view text) {
    auto code = ascii_lower(text.substr(0, text.find_first_of("-_")));
    return is_supported(code) ? code : "de";
}

std::string resolve_language(std::string_view text) {
    text = trim(text);
    if (is_supported(text)) return std::string(text);
    auto lowered = lower(text);
    for (const Language& language : languages)
        for (std::string_view name : language.names)
            if (lowered.contains(name)) return std::string(language.code);
    return "de";
}

}  // namespace kq
