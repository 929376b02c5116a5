#pragma once

#include "base/files.h"
#include "runtime/keeper.h"

namespace kq {

// What the user has chosen, and what each installation has: the object of "settings.json". What is changed
// here counts at once and gets into the file when the disk takes it. Members that others write there by hand
// stay; they are read at the start. Runtime thread only.
class Settings {
  public:
    // Reads them. Where there are none yet, "hwid", "updateChannel", "quitMessage", "bookmarks", "nicknames"
    // and "view" begin.
    Settings(Runtime& runtime, fs::path folder);

    const Json& all() const { return values; }
    void set(const std::string& name, Json value);

    const fs::path folder;  // of all files of the user's
    Keeper keeper;          // also for choices that have a file of their own

  private:
    Json values;
    Json chosen = Json::object();  // since the start
    std::function<void(Json)> keep;
};

// Whose updates the user wants: "beta" unless he has chosen.
std::string update_channel(const Settings& settings);

// What the main window shows, as long as the user has not changed it: the member "view".
Json default_view_preferences();

}  // namespace kq
