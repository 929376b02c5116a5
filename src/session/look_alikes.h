#pragma once

#include <map>
#include <set>
#include <string>

namespace kq {

// Anybody can take a name that looks like somebody else's (a homograph): "Аnna" with a Cyrillic A. If the
// names of two people look alike, both get a mark: the beginning of their unique ids, which nobody can
// choose.

std::string look_of_name(std::string_view name);  // the same for names that look alike
std::string mark_of(std::string_view unique_id);  // the beginning of the id, shown behind the name
std::string marked_name(std::string_view name, std::string_view unique_id);

// Remembers which people have names that look alike.
class LookAlikes {
  public:
    void add(const std::string& name, const std::string& unique_id);
    bool is_shared(const std::string& name);  // whether several people have names that look like this one

  private:
    const std::string& look_of(const std::string& name);

    std::string last_name, last_look;  // a cache: the same person often writes several messages in a row
    std::map<std::string, std::set<std::string>> people;
};

}  // namespace kq
