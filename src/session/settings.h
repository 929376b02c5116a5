#pragma once

#include "base/files.h"
#include "runtime/keeper.h"

namespace kq {

// The settings of the user and of the installation, from "settings.json". A change counts at once, and gets
// into the file as soon as the disk takes it. Members that others write into the file by hand are kept; they
// are read at the start. Runtime thread only.
class Settings {
  public:
    // Reads the settings. A new installation begins with "hwid", "updateChannel", "quitMessage", "bookmarks",
    // "nicknames" and "view".
    Settings(Runtime& runtime, fs::path folder);

    const Json& all() const { return values; }
    void set(const std::string& name, Json value);

    const fs::path folder;  // the folder of all files of the user
    Keeper keeper;          // also used for choices that are stored in other files

  private:
    Json values;
    Json chosen = Json::object();  // what was changed since the start
    std::function<void(Json)> keep;
};

// Which updates the user wants: "beta", unless they have chosen another channel.
std::string update_channel(const Settings& settings);

// What the main window shows, as long as the user has not changed it: the member "view".
Json default_view_preferences();

}  // namespace kq
