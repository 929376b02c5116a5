#pragma once

#include "base/json.h"
#include "session/session.h"

namespace kq {

// What the info panel shows of a channel; null when the session does not know it.
Json channel_view(const Session& session, std::int64_t cid);

// The powers that people need in a channel: their names in a page's form, and on the server.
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
Json read_needed_powers(const std::vector<PropertyMap>& permissions);  // a missing power counts as 0

// The data for the form of an existing channel. `powers` is null if they are unknown. The description is null
// if the server has not sent it: an empty text would overwrite the real description when the user saves.
Json channel_form(const Session& session, const PropertyMap& channel, Json powers);

}  // namespace kq
