#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kq {

// Returns the text for a key of locales/*.json in the user's language, and replaces each "{name}" by its
// value. If there is no such text, uses the English one, then the German one, then the key itself.
// Thread-safe.
std::string lookup_translation(
    std::string_view key, std::initializer_list<std::pair<std::string_view, std::string_view>> values = {});
// Returns the German text for a key, whatever the user's language is. Other people's programs and pages get
// this text.
std::string german_text(std::string_view key, const WordValues& values);
// Returns the text for a key in the user's language, together with the key and the values. Pages use these
// two to create the text themselves.
Words translated_words(std::string_view key, WordValues values = {});

// Returns the text for `words` in the user's language, as pages would show it. Use this for text outside
// pages, for example in native dialogs.
std::string say(const Words& words);

// Returns the code of the current language: the one that the user has chosen, or else that of the system.
std::string current_locale();
bool is_right_to_left();
void set_locale(std::string_view language);

std::string system_locale();  // like "en_US.UTF-8"
// shortens a locale to one of our languages: "pt_BR" becomes "pt", and an unknown language becomes "de"
std::string normalise_language_code(std::string_view text);
std::string resolve_language(std::string_view text);  // accepts a code, a language's name or its flag

}  // namespace kq
