#pragma once

#include <string>
#include <string_view>

namespace kq {

// Removes control characters, characters that change the writing direction, and more combining marks on a
// letter than any language has. A line break becomes a space. For texts of other people that we put into a
// line of ours.
std::string without_steering(std::string_view text);

// A safe name for a file that the user is about to save, perhaps with no more than an Enter, when somebody
// else has named the file. The name has no folder, cannot fake another ending, and does not begin with a dot:
// a hidden file may be one that the system runs.
std::string harmless_name(std::string_view file);

// A person's name without invisible characters, so that two names never differ in those alone. Invisible
// characters that letters and emoji need between them stay.
std::string person_name(std::string_view text);

// Cleans a property of a server, channel or client if it is a name; other values stay as they are. Only names
// of people lose their invisible characters: channel names may use them as gaps.
std::string clean_property(std::string_view key, const std::string& value);

}  // namespace kq
