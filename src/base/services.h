#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace kq {

// The base URLs of all outside services, without a slash at the end. If a service has no URL, it is not used:
// requests to it fail at once and cause no network traffic.
struct Services {
    std::string forum;        // login and badges of the forum
    std::string forum_keys;   // public keys in PEM format, to check the forum's signatures of user accounts
    std::string server_list;  // list of public servers
    std::string updates;
    std::string news;
    std::string catalog;    // themes, sound packs, plugins
    std::string licence;    // looks up the licence class of a server
    std::string reports;    // problem reports and feature requests
    std::string games;      // list of games for the activity display
    std::string nicknames;  // short names of servers
    std::string videos;     // search and player for videos that people watch together
};

// Reads the member "services" of the settings, for example {"forum": "https://forum.example.org"}. Missing
// URLs are taken from the build. The environment variable TALVORI_NEWS_TICKER_URL replaces "news".
Services read_services(const Json& settings);
Services read_services(const Json& settings, std::string_view of_build);

// Returns the URL of a page of a service. Fails if the service has no URL.
Result<std::string> service_url(const std::string& service, std::string_view path);

}  // namespace kq
