#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// What the info panel shows of a channel; null when the session does not know it.
Json channel_view(const Session& session, std::int64_t cid);

// The powers that people need for what they do in a channel, as forms name them and as the server does.
constexpr std::pair<const char*, const char*> needed_powers[] = {
    {"join", "i_channel_needed_join_power"},
    {"view", "i_channel_needed_view_power"},
    {"subscribe", "i_channel_needed_subscribe_power"},
    {"descriptionView", "i_channel_needed_description_view_power"},
    {"modify", "i_channel_needed_modify_power"},
    {"delete", "i_channel_needed_delete_power"},
    {"browse", "i_ft_needed_file_browse_power"},
    {"upload", "i_ft_needed_file_upload_power"},
    {"download", "i_ft_needed_file_download_power"},
    {"rename", "i_ft_needed_file_rename_power"},
    {"directoryCreate", "i_ft_needed_directory_create_power"}};
Json read_needed_powers(const std::vector<PropertyMap>& permissions);  // 0 when it is not among them

// What the form of an existing channel shows. `powers` is null when they are not known, and so is a
// description that the server has not told: a form with an empty one would wipe it.
Json channel_form(const Session& session, const PropertyMap& channel, Json powers);

}  // namespace kq
