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
    // `prepare` is called for each new profile before a page uses it.
    explicit Profiles(std::function<void(QWebEngineProfile&)> prepare) : prepare(std::move(prepare)) {}

    QWebEngineProfile* get(const PageWorld& world);

    // Ends the profiles of pages of others whose world has no window any more. Otherwise what such pages
    // leave behind, like service workers, would run on. Call this when a window has closed, with the worlds
    // that are left.
    void end_all_but(const std::set<std::string>& worlds);

    // Whether the browser is still writing what the pages of an ended profile have stored in this folder. A
    // new profile there has to wait: otherwise it would find files that are still open, and begin with empty
    // ones.
    bool is_ending(const std::string& folder);

  private:
    struct Profile {
        std::unique_ptr<QWebEngineProfile> engine;
        std::string world;  // empty = the profile of our own pages, which never ends
    };
    std::function<void(QWebEngineProfile&)> prepare;
    std::map<std::string, Profile> profiles;  // by folder
    std::map<std::string, Time> ending;  // by folder, with the time at which a new profile waits no longer
};

}  // namespace kq
