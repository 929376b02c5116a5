#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace kq {

// Base addresses of the outside services, without a slash at the end. A service without an address is not
// used: requests that need it fail at once, without any network traffic.
struct Services {
    std::string forum;        // login, badges
    std::string forum_keys;   // public keys in PEM, to check what the forum signs: who a user is
    std::string server_list;  // public servers
    std::string updates;
    std::string news;
    std::string catalog;    // themes, sound packs, plugins
    std::string licence;    // licence class of a server, by its address
    std::string reports;    // problem reports and feature requests
    std::string games;      // programs that the activity display knows
    std::string nicknames;  // short names of servers
    std::string videos;     // search and player for videos that people watch together
};

// Reads the member "services" of the settings: {"forum": "https://forum.example.org"}. Addresses that are
// missing there come from the build. The environment variable TALVORI_NEWS_TICKER_URL replaces "news".
Services read_services(const Json& settings);
Services read_services(const Json& settings, std::string_view of_build);

// The address of one page of a service; an error when the service has no address.
Result<std::string> service_url(const std::string& service, std::string_view path);

}  // namespace kq
