#pragma once

#include <string>
#include <string_view>

namespace kq {

// Without control characters, those that turn the writing around, and more marks on a letter than any
// language has; a line break becomes a space. For what others have written and we put into a line of ours.
std::string without_steering(std::string_view text);

// A name that others have given to a file which the user is to save, perhaps with no more than an Enter: in
// no folder, none that seems to end otherwise than it does, and none hidden, since that may be a file that
// the system runs.
std::string harmless_name(std::string_view file);

// The name of a person: nothing in it is unseen, so that no two differ in that alone. What letters and emoji
// need between them stays.
std::string person_name(std::string_view text);

// A property of a server, channel or client: its name is cleaned, everything else stays as it is. Channels
// may have gaps of unseen characters.
std::string clean_property(std::string_view key, const std::string& value);

}  // namespace kq
