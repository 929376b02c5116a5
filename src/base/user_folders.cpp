#include "base/user_folders.h"

#include <fmt/format.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>

#include "base/build_info.h"

namespace kq {
namespace {

fs::path folder_from(const char* variable) {
    const char* value = std::getenv(variable);
    return value ? value : "";
}

fs::path home_folder() {
    if (auto home = folder_from("HOME"); home.is_absolute()) return home;
    const passwd* user = ::getpwuid(::getuid());
    return user ? user->pw_dir : "/";
}

}  // namespace

fs::path data_dir() {
    fs::path folder = folder_from("TALVORI_KQ_DATA");
    if (folder.empty()) folder = user_data_folder() / product_name;
    std::error_code ignored;
    fs::create_directories(folder.parent_path(), ignored);
    ::mkdir(folder.c_str(), 0700);
    for (const char* name : {"logs", "plugins", "themes", "soundpacks", "icons", "downloads"})
        fs::create_directories(folder / name, ignored);
    return folder;
}

fs::path user_data_folder() {
    fs::path folder = folder_from("XDG_DATA_HOME");
    return folder.is_absolute() ? folder : home_folder() / ".local/share";
}

fs::path config_folder() {
    fs::path folder = folder_from("XDG_CONFIG_HOME");
    return folder.is_absolute() ? folder : home_folder() / ".config";
}

fs::path instance_socket_path(const fs::path& data_dir) {
    const fs::path session = folder_from("XDG_RUNTIME_DIR");
    struct stat folder{}, data{};
    bool is_private = session.is_absolute() && ::stat(session.c_str(), &folder) == 0 &&
                      S_ISDIR(folder.st_mode) && folder.st_uid == ::geteuid() && (folder.st_mode & 077) == 0;
    if (!is_private || ::stat(data_dir.c_str(), &data) != 0) return data_dir / "talvori-kq.socket";
    return session / fmt::format("talvori-kq-{:x}-{:x}.socket", data.st_dev, data.st_ino);
}

}  // namespace kq
