#include "base/translations.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <regex>
#include <set>

#include "base/files.h"

namespace kq {
namespace {

std::multiset<std::string> placeholders(const std::string& text) {
    static const std::regex name(R"(\{\w+\})");
    std::multiset<std::string> found;
    for (std::sregex_iterator match(text.begin(), text.end(), name), end; match != end; ++match)
        found.insert(match->str());
    return found;
}

TEST(Translations, BothLanguagesHaveTheSameKeysAndPlaceholders) {
    Json german = read_json_file("locales", "de.json");
    Json english = read_json_file("locales", "en.json");
    ASSERT_TRUE(german.is_object() && english.is_object());
    for (auto& [key, text] : german.items()) {
        ASSERT_TRUE(english.contains(key)) << key << " is missing in en.json";
        EXPECT_EQ(placeholders(text), placeholders(english[key])) << key;
    }
    for (auto& [key, text] : english.items())
        EXPECT_TRUE(german.contains(key)) << key << " is missing in de.json";
    // Each file must be sorted and have one entry a line. Otherwise changes by several people would be hard
    // to merge.
    for (const auto& file : fs::directory_iterator("locales"))
        if (file.path().extension() == ".json") {
            const std::string text = *read_file(file.path());
            const std::string wanted =
                json_text(read_json_file("locales", file.path().filename().string()), true) + "\n";
            const auto differs = std::ranges::mismatch(text, wanted).in1;
            EXPECT_TRUE(text == wanted)
                << file.path().string() << ":" << 1 + std::count(text.begin(), differs, '\n')
                << ": not sorted, there twice, or no JSON";
        }
}

TEST(Translations, FillsPlaceholdersAndFallsBack) {
    set_locale("en-US");
    EXPECT_EQ(lookup_translation("log.pokeSent", {{"name", "{name} {x}"}}), "You poked {name} {x}.");
    EXPECT_EQ(lookup_translation("log.pokeSent"), "You poked {name}.");
    set_locale("nl");
    EXPECT_EQ(lookup_translation("tray.quit"), "Afsluiten");
    set_locale("fa");
    EXPECT_EQ(lookup_translation("log.quoted", {{"name", "Bo (1)"}}), "«\u2068Bo (1)\u2069»");
    set_locale("de");
    EXPECT_EQ(lookup_translation("tray.quit"), "Beenden");
    EXPECT_EQ(
        lookup_translation("no {{x}} {} { x} {a-b} {ä_1} {open", {{"x", "1"}, {"ä_1", "2"}, {"open", "3"}}),
        "no {1} {} { x} {a-b} 2 {open");
}

TEST(Translations, AFailureIsGermanForThoseWhoReadTextAndAKeyForPages) {
    set_locale("en");
    auto reason = make_error("failure.deviceMissing", "kind");
    auto error = reworded(reason, "failure.microphone", {{"reason", reason}});
    EXPECT_EQ(error, (Error{.text = "Mikrofon fehlgeschlagen: Gerät nicht gefunden", .kind = "kind"}));
    EXPECT_EQ(
        json_text(words_json(error)),
        R"({"key":"failure.microphone","values":{"reason":{"key":"failure.deviceMissing","values":{}}}})");
    EXPECT_EQ(words_json(reworded(error, "busy")), "busy");
    EXPECT_EQ(make_error(std::string(1 << 20, 'x')).text.size(), 2000) << "no window draws more";
    EXPECT_EQ(translated_words("log.connectFailed", {{"reason", reason}}).text,
              "Connection failed: Gerät nicht gefunden");
}

TEST(Translations, RecognisesLanguages) {
    for (auto [text, code] :
         {std::pair{"en-US", "en"}, {"pt_BR", "pt"}, {"EN", "en"}, {"xx", "de"}, {"", "de"}, {"C", "de"}})
        EXPECT_EQ(normalise_language_code(text), code) << text;
    for (auto [text, code] : {std::pair{" tr ", "tr"},
                              {"Italian", "it"},
                              {"🇵🇱 Polski", "pl"},
                              {"TÜRKISCH", "tr"},
                              {"EN", "de"},
                              {"Nederlands", "de"},
                              {"Deutsch (Schweiz)", "de"}})
        EXPECT_EQ(resolve_language(text), code) << text;
}

TEST(Translations, TheSystemsLanguageIsThatOfItsOtherPrograms) {
    const char* variables[] = {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"};
    std::vector<std::string> before;
    for (auto name : variables) before.push_back(std::getenv(name) ? std::getenv(name) : "");
    for (auto [values, language] : {std::pair{std::array{"", "", "", "en_US.UTF-8"}, "en_US.UTF-8"},
                                    {{"", "", "nl_NL", "en_US"}, "nl_NL"},
                                    {{"", "tr_TR", "nl_NL", "en_US"}, "tr_TR"},
                                    {{"pl:en", "tr_TR", "", ""}, "pl"},
                                    {{"sv:en_GB:en", "sv_SE.UTF-8", "", ""}, "en_GB"},
                                    {{"pl", "C.UTF-8", "", "en_US"}, "C.UTF-8"},
                                    {{"", "", "", ""}, "de-DE"}}) {
        for (std::size_t i = 0; i < values.size(); ++i) ::setenv(variables[i], values[i], 1);
        EXPECT_EQ(system_locale(), language);
    }
    for (std::size_t i = 0; i < before.size(); ++i) ::setenv(variables[i], before[i].c_str(), 1);
}

}  // namespace
}  // namespace kq
