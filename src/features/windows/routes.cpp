#include "features/windows/routes.h"

#include <cmath>

#include "base/text.h"

namespace kq {
namespace {

void append_encoded(std::string& route, std::string_view text) {
    for (unsigned char c : text) {
        if (c == ' ') {
            route += '+';
        } else if ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '*' ||
                   c == '-' || c == '.' || c == '_') {
            route += char(c);
        } else {
            route += '%';
            route += "0123456789ABCDEF"[c >> 4];
            route += "0123456789ABCDEF"[c & 15];
        }
    }
}

std::string text_if_true(const Json& payload, std::string_view key, std::string otherwise = "") {
    return flag_at(payload, key) ? "1" : std::move(otherwise);
}

}  // namespace

std::string build_route(std::string_view page, const std::vector<RouteParameter>& parameters) {
    std::string route(page);
    char separator = '?';
    for (const RouteParameter& parameter : parameters) {
        if (parameter.value.empty()) continue;
        route += std::exchange(separator, '&');
        append_encoded(route, parameter.key);
        route += '=';
        append_encoded(route, parameter.value);
    }
    return route;
}

std::string parameter_text(const Json& payload, std::string_view key) {
    const Json* value = member(payload, key);
    if (!value) return "";
    if (value->is_string()) return std::string(trim(value->get_ref<const std::string&>()));
    if (value->is_boolean()) return value->get<bool>() ? "1" : "0";
    if (value->is_number_float()) {
        double number = value->get<double>();
        if (std::abs(number) < 9e15 && number == std::trunc(number))
            return std::to_string(std::int64_t(number));
    }
    return value->is_number() ? json_text(*value) : "";
}

std::string settings_route(const Json& payload) {
    std::string page = trimmed_text_at(payload, "page");
    return build_route("settings", {{"page", page == "audio" ? "microphone" : page}});
}

std::string icon_viewer_route(const Json& payload) {
    return build_route("icon-viewer", {{"select", text_if_true(payload, "select")},
                                       {"iconId", parameter_text(payload, "iconId")},
                                       {"source", parameter_text(payload, "source")}});
}

std::string server_edit_route(const Json&, const std::string& connection) {
    return build_route("server-edit", {{"connectionId", connection}});
}

std::string channel_edit_route(const Json& payload, const std::string& connection) {
    return build_route("channel-edit", {{"mode", parameter_text(payload, "mode")},
                                        {"channelId", parameter_text(payload, "channelId")},
                                        {"parentChannelId", parameter_text(payload, "parentChannelId")},
                                        {"name", text_at(payload, "name")},
                                        {"connectionId", connection}});
}

std::string channel_files_route(const Json& payload, const std::string& connection) {
    return build_route("channel-files", {{"channelId", parameter_text(payload, "channelId")},
                                         {"channelName", text_at(payload, "channelName")},
                                         {"pickAudioForBotId", parameter_text(payload, "pickAudioForBotId")},
                                         {"connectionId", connection}});
}

std::string permission_group_create_route(const Json& payload, const std::string& connection) {
    return build_route("permission-group-create",
                       {{"target", parameter_text(payload, "target")}, {"connectionId", connection}});
}

std::string permission_group_rename_route(const Json& payload, const std::string& connection) {
    return build_route("permission-group-rename", {{"target", parameter_text(payload, "target")},
                                                   {"groupId", parameter_text(payload, "groupId")},
                                                   {"name", text_at(payload, "name")},
                                                   {"connectionId", connection}});
}

std::string server_group_assignment_route(const Json& payload, const std::string& connection) {
    return build_route("server-group-assignment",
                       {{"clientId", parameter_text(payload, "clientId")},
                        {"clientDatabaseId", parameter_text(payload, "clientDatabaseId")},
                        {"nickname", text_at(payload, "nickname")},
                        {"isSelf", text_if_true(payload, "isSelf", "0")},
                        {"connectionId", connection}});
}

std::string permission_editor_route(const Json& payload, const std::string& connection) {
    return build_route("permission-editor",
                       {{"tab", parameter_text(payload, "tab")},
                        {"groupId", parameter_text(payload, "groupId")},
                        {"channelId", parameter_text(payload, "channelId")},
                        {"clientId", parameter_text(payload, "clientId")},
                        {"clientDatabaseId", parameter_text(payload, "clientDatabaseId")},
                        {"connectionId", connection}});
}

}  // namespace kq
