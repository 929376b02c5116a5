#include "features/windows/window_kinds.h"

#include <algorithm>
#include <array>

namespace kq {
namespace {

constexpr std::array<WindowKind, 37> kinds{{
    {"dialog-favorites", "#0d1016", "window.favorites", {860, 620}, {680, 460}},
    {"dialog-contacts", "#0d1016", "window.contacts", {820, 600}, {620, 440}},
    {"dialog-spatial-3d", "#0d1016", "window.spatial3d", {760, 600}, {600, 460}},
    {"dialog-about", "#0d1016", "window.about", {680, 640}, {560, 480}},
    {"dialog-changelog", "#0d1016", "window.changelog", {780, 680}, {560, 420}},
    {"dialog-problem-report", "#0d1016", "window.problemReport", {700, 680}, {560, 480}},
    {"dialog-feature-request", "#0d1016", "window.featureRequest", {660, 600}, {540, 440}},
    {"dialog-invite-friend", "#0d1016", "window.inviteFriend", {600, 600}, {480, 440}},
    {"dialog-client-log", "#0d1016", "window.clientLog", {980, 660}, {640, 420}},
    {"dialog-ban-list", "#0d1016", "window.banList", {980, 640}, {680, 420}},
    {"dialog-admin-tool", "#0d1016", "window.adminTool", {900, 640}, {600, 420}},
    {"dialog-client-db", "#0d1016", "window.clientDb", {980, 640}, {680, 420}},
    {"dialog-privilege-keys", "#0d1016", "window.privilegeKeys", {900, 620}, {640, 420}},
    {"dialog-privilege-key-use", "#0d1016", "window.privilegeKeyUse", {520, 340}, {440, 280}},
    {"dialog-query-manage", "#0d1016", "window.queryManage", {820, 600}, {600, 420}},
    {"dialog-bot-manage", "#0d1016", "window.botManage", {860, 640}, {620, 460}},
    {"dialog-bot-add-song", "#0d1016", "window.botAddSong", {540, 260}, {420, 220}},
    {"dialog-client-connection-info", "#0d1016", "window.clientConnectionInfo", {560, 620}, {460, 360}},
    {"dialog-server-connection-info", "#0d1016", "window.serverConnectionInfo", {560, 600}, {460, 360}},
    {"server-edit", "#28282e", "serverEdit.windowTitle", {680, 460}, {560, 340}},
    {"icon-viewer", "#28282e", "iconViewer.title", {720, 480}, {560, 360}},
    {"permission-editor", "#14161a", "permissions.windowTitle", {1000, 700}, {800, 520}},
    {"permission-group-create", "#28282e", "permissionGroup.createTitle", {420, 320}, {360, 260}},
    {"permission-group-rename", "#28282e", "permissionGroup.renameTitle", {400, 220}, {340, 180}},
    {"server-group-assignment", "#28282e", "serverGroups.title", {420, 480}, {360, 320}},
    {"channel-edit", "#28282e", "channelEdit.editTitle", {680, 460}, {560, 340}},
    {"channel-description", "#28282e", "channelDescription.title", {560, 520}, {420, 360}},
    {"channel-tree", "#23272e", "channelTree.title", {340, 620}, {260, 360}},
    {"connect", "#23272e", "connect.title", {660, 150}, {560, 140}},
    {"settings", "#23272e", "settings.windowTitle", {1100, 720}, {900, 520}},
    {"profiles", "#14161a", "profiles.windowTitle", {960, 640}, {780, 520}},
    {"server-list", "#23272e", "serverList.windowTitle", {980, 620}, {720, 420}},
    {"channel-files", "#1a1a1a", "channelFiles.windowTitle", {900, 620}, {640, 420}},
    {"poke-received", "#1a1a1a", "poke.receivedTitle", {420, 148}, {320, 120}},
    {"updater", "#0d1016", "menu.help.checkUpdates", {540, 620}, {460, 520}},
    {"profile-create", "#14161a", "profileCreate.windowTitle", {480, 280}, {420, 240}},
    {"url-preview", "#14161a", "", {1100, 720}, {480, 360}},
}};

}  // namespace

const WindowKind* find_window_kind(std::string_view label) {
    auto kind = std::ranges::find(kinds, label, &WindowKind::label);
    return kind == kinds.end() ? nullptr : &*kind;
}

const WindowKind* find_dialog_kind(std::string_view name) {
    return find_window_kind("dialog-" + std::string(name));
}

}  // namespace kq
