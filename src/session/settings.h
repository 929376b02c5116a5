#pragma once

#include "base/files.h"
#include "runtime/keeper.h"

namespace kq {

// The settings of the user and the installation, from "settings.json". A change applies at once, and is
// written to the file when the disk is ready. The file is only read at the start. Members that users have
// added by hand are kept. Runtime thread only.
class Settings {
  public:
    // Reads the settings. For a new installation, creates "hwid", "updateChannel", "quitMessage",
    // "bookmarks", "nicknames" and "view".
    Settings(Runtime& runtime, fs::path folder);

    const Json& all() const { return values; }
    void set(const std::string& name, Json value);

    const fs::path folder;  // the folder with all of the user's files
    Keeper keeper;          // writes "settings.json" and other files with the user's choices

  private:
    Json values;
    Json chosen = Json::object();  // all settings that were changed since the start
    std::function<void(Json)> keep;
};

// Returns the update channel that the user has chosen. The default is "beta".
std::string update_channel(const Settings& settings);

// The default settings of the main window, which are in the member "view".
Json default_view_preferences();

}  // namespace kq
