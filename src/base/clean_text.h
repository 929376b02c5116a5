#pragma once

#include <string>
#include <string_view>

namespace kq {

// Makes another person's text safe to be shown within a line of the program. Removes control characters,
// characters that change the writing direction, and combining marks if a letter has more of them than any
// language needs. Line breaks become spaces.
std::string clean_line(std::string_view text);

// Another person has chosen this file name, and the user is about to save the file, perhaps by just pressing
// Enter. Returns a safe name: it contains no folder, cannot pretend to have another extension, and does not
// begin with a dot, because the system runs some hidden files.
std::string safe_file_name(std::string_view file);

// Returns a person's name without invisible characters, so that two names cannot differ only in those.
// Invisible characters stay if letters or emoji need them.
std::string person_name(std::string_view text);

// Cleans the value of a server's, channel's or client's property if it is a name. Other values are not
// changed. Invisible characters are only removed from people's names, because channel names may use them as
// gaps.
std::string clean_property(std::string_view key, const std::string& value);

}  // namespace kq
