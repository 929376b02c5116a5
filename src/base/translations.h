#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>

#include "base/result.h"

namespace kq {

// The text of a key of locales/*.json in the chosen language (else English, else German, else the key), with
// each "{name}" replaced by its value. Any thread.
std::string lookup_translation(
    std::string_view key, std::initializer_list<std::pair<std::string_view, std::string_view>> values = {});
// The German text of a key, whatever the chosen language: programs and pages of others get this one.
std::string german_text(std::string_view key, const WordValues& values);
// The text of a key in the chosen language, with the key and the values. Pages make the text themselves from
// these two.
Words translated_words(std::string_view key, WordValues values = {});

// The text that our pages would show for `words`, for dialogs of the desktop.
std::string say(const Words& words);

// The language code in use: the chosen one, else that of the system.
std::string current_locale();
bool is_right_to_left();
void set_locale(std::string_view language);

std::string system_locale();                                 // as the system names it: "en_US.UTF-8"
std::string normalise_language_code(std::string_view text);  // "pt_BR" gives "pt"; an unknown one "de"
std::string resolve_language(std::string_view text);         // a code, a language's name or its flag

}  // namespace kq
