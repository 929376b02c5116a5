#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace kq {

// A window's page is "index.html#" and a route: the name of the view and its parameters,
// "settings?page=sound".
struct RouteParameter {
    std::string key;
    std::string value;  // empty ones are left out
};
std::string build_route(std::string_view page, const std::vector<RouteParameter>& parameters);

// A member of a payload as a parameter: texts are trimmed, true and false are "1" and "0", whole numbers have
// no fraction; everything else is "".
std::string parameter_text(const Json& payload, std::string_view key);

// The routes that carry parameters, from the payload of the request that opens the window and the connection
// that it is for ("" = none).
std::string settings_route(const Json& payload);
std::string icon_viewer_route(const Json& payload);
std::string server_edit_route(const Json& payload, const std::string& connection);
std::string channel_edit_route(const Json& payload, const std::string& connection);
std::string channel_files_route(const Json& payload, const std::string& connection);
std::string permission_group_create_route(const Json& payload, const std::string& connection);
std::string permission_group_rename_route(const Json& payload, const std::string& connection);
std::string server_group_assignment_route(const Json& payload, const std::string& connection);
std::string permission_editor_route(const Json& payload, const std::string& connection);

}  // namespace kq
