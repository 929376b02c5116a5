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

    // Deletes the profiles of outside pages whose world has no window any more. Otherwise their service
    // workers, for example, would still run. Call this after a window has closed, with the worlds that still
    // have windows.
    void end_all_but(const std::set<std::string>& worlds);

    // Whether the browser is still writing the data of a deleted profile into this folder. A new profile must
    // wait for that. Otherwise it would find open files, and start without any data.
    bool is_ending(const std::string& folder);

  private:
    struct Profile {
        std::unique_ptr<QWebEngineProfile> engine;
        std::string world;  // empty = the profile of our own pages, which is never deleted
    };
    std::function<void(QWebEngineProfile&)> prepare;
    std::map<std::string, Profile> profiles;  // profiles by folder
    // The folders of deleted profiles. After the given time, a new profile may use the folder, even if the
    // old profile still has open files there.
    std::map<std::string, Time> ending;
};

}  // namespace kq
