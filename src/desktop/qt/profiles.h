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

    // Deletes the browser profiles of outside pages that no longer have a window. Otherwise their service
    // workers, for example, would still run. Call this after a window has closed. `worlds` has the
    // `PageWorld::name` of each page that still has a window.
    void end_all_but(const std::set<std::string>& worlds);

    // Whether the browser is still writing the data of a deleted profile into this folder. Do not create a
    // new profile for the folder meanwhile: it would find the files still open, and start without its data.
    bool is_ending(const std::string& folder);

  private:
    struct Profile {
        std::unique_ptr<QWebEngineProfile> engine;
        // `PageWorld::name` of the pages; empty = our own pages, whose profile is never deleted
        std::string world;
    };
    std::function<void(QWebEngineProfile&)> prepare;
    std::map<std::string, Profile> profiles;  // profiles by folder
    // The folders of deleted profiles. The browser may still have files open there. So a new profile for the
    // same folder has to wait until the files are closed, but at most until the time that is stored here.
    std::map<std::string, Time> ending;
};

}  // namespace kq
