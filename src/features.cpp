#include "features/features.h"

namespace kq {

// A feature that uses what another one keeps comes after it.
// clang-format off
constexpr Feature* features[] = {
    add_lifetime,
    add_page_tools,
    add_tray,
    add_voice,
    add_pictures,
    add_windows,
    add_pokes,
    add_server,
    add_chat,
    add_bots,
    add_link_previews,
    add_icons,
    add_avatars,
    add_files,
    add_info,
    add_server_form,
    add_channels,
    add_people,
    add_permissions,
    add_forum,
    add_admin,
    add_profiles,
    add_sounds,
    add_themes,
    add_extensions,
    add_about,
    add_status_items,
    add_news,
    add_server_list,
    add_media,
    add_activity,
    add_reports,
    add_updates,
    add_plugins,
    add_spatial,
};
// clang-format on

void add_features(Program& program) {
    for (Feature* add : features) add(program);
}

}  // namespace kq
