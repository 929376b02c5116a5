#include "server/commands.h"

namespace kq {
namespace {

struct Permission {
    std::string_view name;
    int value;  // that everybody has; 0 = not set
};

// Some of those that a server knows, in its ranges.
const std::vector<std::vector<Permission>> ranges = {
    {{"b_serverinstance_help_view", 1}, {"b_serverinstance_info_view", 1}},
    {{"b_serverinstance_modify_querygroup", 0}, {"b_serverinstance_modify_templates", 0}},
    {{"i_channel_max_depth", 10},
     {"b_channel_create_child", 1},
     {"b_channel_create_permanent", 1},
     {"i_channel_modify_power", 75},
     {"i_channel_needed_modify_power", 0},
     {"i_channel_needed_join_power", 0},
     {"i_channel_needed_subscribe_power", 0},
     {"i_channel_needed_delete_power", 0},
     {"i_channel_needed_description_view_power", 0}},
    {{"i_icon_id", 0},
     {"i_group_sort_id", 0},
     {"i_group_show_name_in_tree", 0},
     {"i_client_kick_from_server_power", 75},
     {"i_client_ban_power", 75},
     {"i_client_talk_power", 0},
     {"i_client_max_avatar_filesize", 1'000'000},
     {"b_client_ignore_antiflood", 0}},
    {{"b_video_camera", 1}, {"b_video_screen", 1}, {"i_video_max_kbps", 8000}},
    {{"i_ft_needed_file_upload_power", 0},
     {"i_ft_needed_file_download_power", 0},
     {"i_ft_needed_file_browse_power", 0},
     {"i_ft_needed_file_rename_power", 0},
     {"i_ft_needed_directory_create_power", 0}},
};

// All permissions in order, with a row at the end of each range when asked for.
std::vector<PropertyMap> permission_rows(bool with_ends = false) {
    std::vector<PropertyMap> rows;
    int id = 0;
    for (auto& range : ranges) {
        for (auto& [name, value] : range) {
            std::string text(name);
            rows.push_back({{"permid", std::to_string(++id)},
                            {"permname", text},
                            {"permsid", text},
                            {"permdesc", "Made up: " + text},
                            {"permvalue", std::to_string(value)}});
        }
        if (with_ends) rows.push_back({{"group_id_end", std::to_string(id)}});
    }
    return rows;
}

Refusal permission_list(CommandCall& call) {
    call.server.answer(call.client, "notifypermissionlist", permission_rows(true));
    return ok;
}

// The permissions that the entries name, with their ids and values.
Refusal find_permissions(CommandCall& call) {
    std::vector<PropertyMap> found;
    for (auto& row : permission_rows())
        for (auto& entry : call.entries)
            if (text_of(row, "permsid") == text_of(entry.params, "permsid") ||
                text_of(row, "permid") == text_of(entry.params, "permid"))
                found.push_back(row);
    if (found.empty()) return {2561, "invalid permission ID"};
    call.server.answer(call.client, call.entries[0].name, found);
    return ok;
}

}  // namespace

const Actions permission_commands = {
    {"permget", find_permissions},
    {"permidgetbyname", find_permissions},
    {"permissionlist", permission_list},
};

std::vector<PropertyMap> own_permissions() {
    auto rows = permission_rows();
    std::erase_if(rows, [](auto& row) { return row["permvalue"] == "0"; });
    for (auto& row : rows) row = {{"permid", row["permid"]}, {"permvalue", row["permvalue"]}};
    return rows;
}

}  // namespace kq
