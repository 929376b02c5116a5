#include "session/look_alikes.h"

#include <unicode/uspoof.h>

#include <memory>

#include "base/text.h"

namespace kq {
namespace {

constexpr std::string_view before_mark = " · ";
// How many characters of a user's unique id are shown after their name, so that others cannot imitate them.
// It would take years of computing to create an id that begins with the same characters as another user's id.
constexpr std::size_t mark_length = 10, most_looks = 20'000, longest_name = 100;

// Converts a text to a form that is the same for all texts that look alike.
std::string skeleton(std::string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    static const std::unique_ptr<USpoofChecker, decltype(&uspoof_close)> checker(uspoof_open(&error),
                                                                                 uspoof_close);
    std::string look(text.size() * 8 + 16, '\0');
    error = U_ZERO_ERROR;
    auto length = uspoof_getSkeletonUTF8(checker.get(), 0, text.data(), int(text.size()), look.data(),
                                         int(look.size()), &error);
    if (U_FAILURE(error)) return std::string(text);
    look.resize(std::size_t(length));
    return look;
}

}  // namespace

std::string look_of_name(std::string_view name) {
    // If two names look alike, the program adds a mark to both: a dot and the beginning of the user's unique
    // id. Users could imitate another person by typing that person's mark into their own name. To prevent
    // this, ignore the last dot in a name (or a similar character) and everything after it. Then the two
    // names still look alike, and both get their real mark.
    static const std::string dot = skeleton(before_mark);
    auto look = skeleton(first_characters(name, longest_name));
    if (auto mark = look.rfind(dot); mark != look.npos && mark > 0) look.resize(mark);
    return look;
}

std::string short_id(std::string_view unique_id) {
    return first_characters(unique_id, mark_length);
}

std::string name_with_short_id(std::string_view name, std::string_view unique_id) {
    if (unique_id.empty()) return std::string(name);
    return std::string(name).append(before_mark).append(short_id(unique_id));
}

const std::string& LookAlikes::look_of(const std::string& name) {
    if (name != last_name) {
        last_look = look_of_name(name);
        last_name = name;
    }
    return last_look;
}

void LookAlikes::add(const std::string& name, const std::string& unique_id) {
    if (people.size() > most_looks) people.clear();
    auto& same = people[look_of(name)];
    if (same.size() < 2) same.insert(first_characters(unique_id, longest_name));
}

bool LookAlikes::is_shared(const std::string& name) {
    auto same = people.find(look_of(name));
    return same != people.end() && same->second.size() > 1;
}

}  // namespace kq
