/*
 * Builds the starting permissions of a test server in one pass over a table of names and guest
 * values. For each name, the pass fills the sections for editors, works out the administrators'
 * value from the pattern of the name, copies the guest value if there is one, and adds the grants.
 * Only then are the moderators made, as a copy of the finished guest values with some additions.
 * The order of the table matters beyond display, because the server later numbers the permissions
 * in this order.
 */
#include "server/permission_values.h"

// Lists all permissions of the server and their values in the default groups. The sections are those that
// users see when they edit permissions.

namespace kq {
namespace {

struct Entry {
    std::string_view name;
    // With 0, the guest group gets no entry at all, so this table cannot express a guest value
    // that is explicitly 0. Administrators also get this value where no rule for their own value
    // applies.
    int guest = 0;  // the value for guests; 0 = not set
};

// An empty section marks the beginning of a category. The category contains the sections after this mark.
const std::vector<std::vector<Entry>> ranges = {
    {},  // begins the category "global"
    {{"b_serverinstance_help_view", 1},
     {"b_serverinstance_info_view", 1},
     {"b_serverinstance_version_view", 1}},
    {{"b_serverinstance_virtualserver_list"}, {"b_virtualserver_select", 1}},
    {{"b_serverinstance_log_view"}, {"b_serverinstance_textmessage_send"}},
    {{"b_serverinstance_modify_settings"},
     {"b_serverinstance_modify_querygroup"},
     {"b_serverinstance_modify_templates"}},
    {},  // begins the category "virtual server"
    {{"b_virtualserver_info_view", 1},
     {"b_virtualserver_connectioninfo_view", 1},
     {"b_virtualserver_channel_list", 1},
     {"b_virtualserver_client_list", 1},
     {"b_virtualserver_client_dblist"},
     {"b_virtualserver_client_dbsearch"},
     {"b_virtualserver_client_dbinfo"},
     {"b_virtualserver_permission_find"},
     {"b_virtualserver_log_view"},
     {"b_virtualserver_token_list"}},
    {{"b_virtualserver_token_add"},
     {"b_virtualserver_token_use", 1},
     {"b_virtualserver_token_delete"},
     {"b_virtualserver_temporary_passwords"}},
    {{"b_virtualserver_modify_name"},
     {"b_virtualserver_modify_welcomemessage"},
     {"b_virtualserver_modify_maxclients"},
     {"b_virtualserver_modify_password"},
     {"b_virtualserver_modify_default_groups"},
     {"b_virtualserver_modify_host"},
     {"b_virtualserver_modify_other_settings"}},
    {},  // begins the category "channel"
    {{"i_channel_min_depth"}, {"i_channel_max_depth", 10}, {"b_channel_info_view", 1}},
    {{"b_channel_create_child", 1},
     {"b_channel_create_permanent"},
     {"b_channel_create_semi_permanent"},
     {"b_channel_create_temporary", 1},
     {"b_channel_create_with_password", 1}},
    {{"b_channel_modify_parent"},
     {"b_channel_modify_settings"},
     {"i_channel_modify_power"},
     {"i_channel_needed_modify_power"},
     {"i_channel_description_view_power"},
     {"i_channel_needed_description_view_power"}},
    {{"b_channel_delete_permanent"},
     {"b_channel_delete_semi_permanent"},
     {"b_channel_delete_temporary"},
     {"b_channel_delete_force"},
     {"i_channel_delete_power"},
     {"i_channel_needed_delete_power"},
     {"b_channel_conversation_message_delete"}},
    {{"b_channel_join_permanent", 1},
     {"b_channel_join_temporary", 1},
     {"b_channel_join_ignore_password"},
     {"b_channel_join_ignore_maxclients"},
     {"i_channel_join_power"},
     {"i_channel_needed_join_power"},
     {"i_channel_subscribe_power"},
     {"i_channel_needed_subscribe_power"},
     {"i_channel_view_power"},
     {"i_channel_needed_view_power"}},
    {},  // begins the category "group"
    {{"i_icon_id"},
     {"b_icon_manage"},
     {"i_group_sort_id"},
     {"i_group_show_name_in_tree"},
     {"b_virtualserver_servergroup_list", 1},
     {"b_virtualserver_servergroup_permission_list"},
     {"b_virtualserver_servergroup_client_list"},
     {"b_virtualserver_channelgroup_list", 1},
     {"b_virtualserver_channelgroup_permission_list"},
     {"b_virtualserver_channel_permission_list", 1},
     {"b_virtualserver_client_permission_list"},
     {"b_virtualserver_channelclient_permission_list"}},
    {{"b_virtualserver_servergroup_create"}, {"b_virtualserver_channelgroup_create"}},
    {{"i_permission_modify_power"},
     {"b_permission_modify_power_ignore"},
     {"i_group_modify_power"},
     {"i_group_needed_modify_power"},
     {"i_group_member_add_power"},
     {"i_group_needed_member_add_power"},
     {"i_group_member_remove_power"},
     {"i_group_needed_member_remove_power"}},
    {{"b_virtualserver_servergroup_delete"}, {"b_virtualserver_channelgroup_delete"}},
    {},  // begins the category "client"
    {{"b_client_info_view", 1},
     {"b_client_remoteaddress_view"},
     {"b_client_permissionoverview_view"},
     {"b_client_permissionoverview_own", 1},
     {"b_client_complain_list"},
     {"b_client_ban_list"}},
    {{"i_client_kick_from_server_power"},
     {"i_client_needed_kick_from_server_power"},
     {"i_client_kick_from_channel_power"},
     {"i_client_needed_kick_from_channel_power"},
     {"i_client_ban_power"},
     {"i_client_needed_ban_power"},
     {"i_client_move_power"},
     {"i_client_needed_move_power"},
     {"b_client_ban_create"},
     {"b_client_ban_delete"},
     {"b_client_ban_delete_own"},
     {"i_client_ban_max_bantime"},
     {"b_client_complain_delete"},
     {"b_client_complain_delete_own", 1}},
    {{"i_client_complain_power", 25},
     {"i_client_needed_complain_power"},
     {"i_client_poke_power", 25},
     {"i_client_needed_poke_power"},
     {"i_client_private_textmessage_power", 25},
     {"i_client_needed_private_textmessage_power"},
     {"b_client_server_textmessage_send", 1},
     {"b_client_channel_textmessage_send", 1},
     {"b_client_offline_textmessage_send", 1},
     {"i_client_talk_power"},
     {"i_client_needed_talk_power"},
     {"i_client_whisper_power", 25},
     {"i_client_needed_whisper_power"},
     {"b_client_ignore_antiflood"},
     {"b_video_camera", 1},
     {"b_video_screen", 1},
     {"i_video_max_kbps", 8000}},
    {{"b_client_modify_description"},
     {"b_client_modify_own_description", 1},
     {"b_client_modify_dbproperties"},
     {"b_client_delete_dbproperties"},
     {"b_client_create_modify_query_login"},
     {"b_client_set_talker"},
     {"i_client_max_avatar_filesize", 1'000'000},
     {"i_client_max_channel_subscriptions"}},
    {{"i_ft_file_upload_power", 25},
     {"i_ft_needed_file_upload_power"},
     {"i_ft_file_download_power", 25},
     {"i_ft_needed_file_download_power"},
     {"i_ft_file_delete_power"},
     {"i_ft_needed_file_delete_power"},
     {"i_ft_file_rename_power"},
     {"i_ft_needed_file_rename_power"},
     {"i_ft_file_browse_power", 25},
     {"i_ft_needed_file_browse_power"},
     {"i_ft_directory_create_power", 25},
     {"i_ft_needed_directory_create_power"}},
    {},  // begins the category "music"
    {{"b_client_music_create"},
     {"b_client_music_delete"},
     {"i_client_music_modify_power"},
     {"i_client_needed_music_modify_power"},
     {"i_client_music_play_power", 25},
     {"i_client_needed_music_play_power"}},
    {{"b_playlist_create"},
     {"i_playlist_modify_power"},
     {"i_playlist_needed_modify_power"},
     {"i_playlist_permission_modify_power"},
     {"i_playlist_needed_permission_modify_power"},
     {"i_playlist_delete_power"},
     {"i_playlist_needed_delete_power"},
     {"i_playlist_song_add_power", 25},
     {"i_playlist_needed_song_add_power"},
     {"i_playlist_song_remove_power"},
     {"i_playlist_needed_song_remove_power"}},
};

// Moderators have these permissions in addition to those of guests.
const std::vector<Entry> moderator = {{"b_client_ban_create", 1},
                                      {"b_client_ban_delete_own", 1},
                                      {"b_client_ban_list", 1},
                                      {"b_client_complain_list", 1},
                                      {"b_client_set_talker", 1},
                                      {"i_client_ban_power", 50},
                                      {"i_client_kick_from_channel_power", 50},
                                      {"i_client_kick_from_server_power", 50},
                                      {"i_client_move_power", 50},
                                      {"i_client_needed_ban_power", 50},
                                      {"i_client_needed_kick_from_channel_power", 50},
                                      {"i_client_needed_kick_from_server_power", 50}};
// The value 50 stays below `highest_power`. The entry for `i_permission_modify_power` works
// together with the grants of 50 that `usual_permissions` adds: if it fell below them,
// `may_modify` would refuse a client who relies on this group.
const std::vector<Entry> channel_administrator = {
    {"b_channel_delete_temporary", 1}, {"b_channel_modify_settings", 1},
    {"b_client_set_talker", 1},        {"i_channel_delete_power", 50},
    {"i_channel_modify_power", 50},    {"i_client_kick_from_channel_power", 50},
    {"i_ft_file_delete_power", 50},    {"i_ft_file_rename_power", 50},
    {"i_permission_modify_power", 50}};

// The same number serves as the administrators' own power, as the power needed against them, and
// as their grants. A grant above their `i_permission_modify_power` would make `may_modify` refuse
// them.
constexpr std::int64_t highest_power = 75;

// Administrators have all rights and the highest power. Others cannot kick, ban or move them, but can talk to
// them. Administrators have no talk power, so that testers can try out requests to talk.
std::int64_t administrators_value(const Entry& entry) {
    std::string_view name = entry.name;
    // This test must come first, since both names also match a later rule: the first would get 1
    // for its `b_`, and the second 75 as a power. Without the ignore right, administrators pass
    // `may_modify` through their grants.
    if (name == "b_permission_modify_power_ignore" || name == "i_client_talk_power") return 0;
    if (name.starts_with("b_")) return 1;
    // Other needed powers stay at the guest value, because a high one would shut people out.
    // `i_client_needed_ban_power` matches a prefix and becomes 75, more than a moderator's 50,
    // while `i_client_needed_poke_power` matches none and stays 0.
    bool protects = name.starts_with("i_group_needed") || name.starts_with("i_client_needed_kick") ||
                    name.starts_with("i_client_needed_ban") || name.starts_with("i_client_needed_move");
    // `i_client_poke_power` ends with `_power` and is not a needed one, so it becomes 75 instead
    // of the guests' 25. `i_channel_needed_join_power` has the same ending, but `_needed_`
    // excludes it and it keeps 0. `i_video_max_kbps` is a limit and not a power, so administrators
    // share the guests' 8000.
    return protects || (name.ends_with("_power") && !name.contains("_needed_")) ? highest_power : entry.guest;
}

}  // namespace

UsualPermissions usual_permissions() {
    UsualPermissions usual;
    // A `std::map` keeps its elements in place when others are inserted, so these references stay
    // valid while more groups are added below.
    auto& administrator = usual.values[{Holder::server_group, administrators}];
    auto& guest = usual.values[{Holder::server_group, 8}];
    auto& host = usual.values[{Holder::channel_group, 5}];
    for (auto& range : ranges) {
        // The section is added before its entries are read, so an empty one is kept too. Otherwise
        // the mark that begins a category would be lost.
        auto& names = usual.ranges.emplace_back();
        for (auto& entry : range) {
            std::string name(entry.name);
            names.push_back(name);
            if (auto value = administrators_value(entry)) administrator[name] = {value};
            // Administrators get a grant even for permissions without a value. `may_modify` asks
            // for a grant other than 0 and an `i_permission_modify_power` that is at least as
            // high; here both are 75.
            administrator[std::string(grant_prefix) + name] = {highest_power};
            if (entry.guest) guest[name] = {entry.guest};
            // Gives channel administrators grants for the needed powers of channels, for example
            // `i_needed_modify_power_i_channel_needed_join_power` with 50. With their
            // `i_permission_modify_power` of 50 they can change these powers, but this group alone
            // lets them change no other permission.
            if (name.starts_with("i_channel_needed")) host[std::string(grant_prefix) + name] = {50};
        }
    }
    // The assignment copies the whole map, so it has to wait for the end of the loop, when `guest`
    // is complete. Later changes to the guest group do not reach the moderators.
    auto& moderators = usual.values[{Holder::server_group, 7}] = guest;
    for (auto& [name, value] : moderator) moderators[std::string(name)] = {value};
    for (auto& [name, value] : channel_administrator) host[std::string(name)] = {value};
    return usual;
}

}  // namespace kq
