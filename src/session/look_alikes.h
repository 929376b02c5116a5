#pragma once

#include <map>
#include <set>
#include <string>

namespace kq {

// Users can choose a name that looks like another user's (a homograph), for example "Аnna" with a Cyrillic A.
// If two names look alike, both get a mark: the beginning of the user's unique id, which nobody can choose.

std::string look_of_name(std::string_view name);   // returns the same text for names that look alike
std::string short_id(std::string_view unique_id);  // the beginning of the id, which is shown after the name
std::string name_with_short_id(std::string_view name, std::string_view unique_id);

// Finds out which names belong to several people because they look alike.
class LookAlikes {
  public:
    void add(const std::string& name, const std::string& unique_id);
    bool is_shared(const std::string& name);  // whether several people have a name that looks like this one

  private:
    const std::string& look_of(const std::string& name);

    std::string last_name, last_look;  // a cache: the same person often writes several messages in a row
    std::map<std::string, std::set<std::string>> people;
};

}  // namespace kq
