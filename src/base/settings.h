#pragma once

#include <string>
#include <string_view>

#include "base/files.h"

namespace kq {

// Where the program keeps its files: the folder named by TALVORI_KQ_DATA, else "Talvori KQ" among the user's
// application data. Created with its sub-folders when missing, readable by the user only.
fs::path data_dir();

// Where all programs of the user keep their data and their configuration.
fs::path user_data_folder();  // XDG_DATA_HOME, else ".local/share" in his home folder
fs::path config_folder();     // XDG_CONFIG_HOME, else ".config" there

// The socket of whoever works with this data folder. It lies in XDG_RUNTIME_DIR when that is there, and
// private, else in the folder itself.
fs::path session_place(const fs::path& data_dir);

// The object of "settings.json". As long as it has no "hwid", it is first given what each installation has:
// "hwid", "updateChannel", "quitMessage", "bookmarks", "nicknames" and "view". Changes go through
// update_json_file(data_dir, "settings.json", ...); both may block.
Json load_settings(const fs::path& data_dir);

// Whose updates the user wants: "beta" unless he has chosen.
std::string update_channel(const Json& settings);

// What the main window shows, as long as the user has not changed it: the member "view" of the settings.
Json default_view_preferences();

// Base addresses of the outside services, without a slash at the end. A service without an address is not
// used: whoever needs it fails at once, without any network traffic.
struct Services {
    std::string forum;  // login, badges
    std::string
        forum_keys;  // with which it signs who somebody is: public ones as PEM texts, one after the other
    std::string server_list;  // public servers
    std::string updates;
    std::string news;
    std::string catalog;    // themes, sound packs, plugins
    std::string licence;    // licence class of a server, by its address
    std::string reports;    // problem reports and feature requests
    std::string games;      // programs that the activity display knows
    std::string nicknames;  // short names of servers
    std::string videos;     // to watch together: where they are found, and their player
};

// From the member "services" of the settings: {"forum": "https://forum.example.org"}. What it does not name
// is where the build says. The environment's TALVORI_NEWS_TICKER_URL takes the place of "news".
Services read_services(const Json& settings);
Services read_services(const Json& settings, std::string_view of_build);

// The address of one page of a service; an error when the service has no address.
Result<std::string> service_url(const std::string& service, std::string_view path);

}  // namespace kq
