#pragma once

#include <map>
#include <set>
#include <string>

namespace kq {

// Anybody may take a name that looks like somebody else's (a homograph): "Аnna" with a Cyrillic A. Where two
// people do look alike, both bear the beginning of their unique ids, which nobody can choose.

std::string look_of_name(std::string_view name);  // the same for names that look alike
std::string mark_of(std::string_view unique_id);  // what they bear
std::string marked_name(std::string_view name, std::string_view unique_id);

// Who has been seen under which look.
class LookAlikes {
  public:
    void add(const std::string& name, const std::string& unique_id);
    bool is_shared(const std::string& name);  // by several people

  private:
    const std::string& look_of(const std::string& name);

    std::string last_name, last_look;  // who writes much is looked at once
    std::map<std::string, std::set<std::string>> people;
};

}  // namespace kq
