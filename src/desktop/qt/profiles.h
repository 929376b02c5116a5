#pragma once

#include <QWebEngineProfile>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// The browser's profiles, one for each folder in which pages store something. Main thread.
class Profiles {
  public:
    // `prepare` sees each new one before a page does.
    explicit Profiles(std::function<void(QWebEngineProfile&)> prepare) : prepare(std::move(prepare)) {}

    QWebEngineProfile* get(const PageWorld& world);

    // What pages leave behind, like service workers, goes on as long as their profile. So those of others end
    // with the last window of their world: to be called when one has closed, with the worlds that are left.
    void end_all_but(const std::set<std::string>& worlds);

    // The browser is still writing what the pages of an ended profile have stored. A new one in the same
    // folder has to wait, else it would find files that nobody has closed, and begin with empty ones.
    bool is_ending(const std::string& folder);

  private:
    struct Profile {
        std::unique_ptr<QWebEngineProfile> engine;
        std::string world;  // empty = ours, which never end
    };
    std::function<void(QWebEngineProfile&)> prepare;
    std::map<std::string, Profile> profiles;  // by folder
    std::map<std::string, Time> ending;       // by folder, with the time at which nobody waits any longer
};

}  // namespace kq
