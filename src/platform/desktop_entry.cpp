#include "platform/desktop_entry.h"

#include <algorithm>
#include <cstdlib>

#include "base/build_info.h"
#include "base/text.h"
#include "base/user_folders.h"

// The text of the desktop entry that is installed for all users.
extern "C" const char kq_desktop_entry[], kq_desktop_entry_end[];

namespace kq {
namespace {

// Quotes an argument for the "Exec" line of a desktop entry. In that line "%" has a special meaning, and the
// file format requires further escapes.
std::string exec_argument(std::string text) {
    for (const char* special : {"\\", "\"", "`", "$"})
        replace_all(text, special, std::string("\\") + special);
    replace_all(text, "\\", "\\\\");
    replace_all(text, "%", "%%");
    return "\"" + text + "\"";
}

Result<> write_if_changed(const fs::path& file, const std::string& content) {
    if (auto old = read_file(file); old && *old == content) return {};
    std::error_code ignored;  // ignored, because `write_file` fails if the folder is missing
    fs::create_directories(file.parent_path(), ignored);
    return write_file(file, content);
}

// Makes this program the user's default for its kinds of links. Kinds that already have a default program
// stay as they are.
std::string with_defaults(std::string list, const std::vector<std::string_view>& types) {
    constexpr std::string_view group = "[Default Applications]\n";
    if (!list.empty() && !list.ends_with('\n')) list += '\n';
    if (!list.contains(group)) list += group;
    std::string added;
    for (std::string_view type : types) {
        const std::string line = std::string(type) + "=";
        if (!("\n" + list).contains("\n" + line)) added += line + program_identifier + ".desktop\n";
    }
    return list.insert(list.find(group) + group.size(), added);
}

std::vector<std::string_view> types_in(std::string_view entry) {
    constexpr std::string_view key = "\nMimeType=";
    entry.remove_prefix(entry.find(key) + key.size());
    return split(entry.substr(0, entry.find(";\n")), ';');
}

std::string entry_name() {
    return std::string(program_identifier) + ".desktop";
}

// The path of the program's desktop entry, relative to the data folder of the user or of the system.
fs::path entry_place() {
    return "applications/" + entry_name();
}

bool system_has_entry() {
    const char* variable = std::getenv("XDG_DATA_DIRS");
    const std::string folders = variable && *variable ? variable : "/usr/local/share:/usr/share";
    return std::ranges::any_of(split(folders, ':'), [](fs::path folder) {
        std::error_code error;
        return folder.is_absolute() && fs::exists(folder / entry_place(), error) &&
               !fs::equivalent(folder, user_data_folder(), error);
    });
}

fs::path login_entry() {
    return config_folder() / "autostart" / entry_name();
}

}  // namespace

Result<> register_program(const fs::path& program, const std::map<int, std::string>& icons) {
    // The user's own files have priority over the system's, and could start an older version of the program.
    // So remove them if the system has an entry.
    auto put = [has_system = system_has_entry()](const fs::path& file,
                                                 const std::string& content) -> Result<> {
        std::error_code ignored;
        if (has_system) return fs::remove(file, ignored), Result<>();
        return write_if_changed(file, content);
    };
    const fs::path data = user_data_folder();
    // Use the path of the largest icon, because a running panel does not find a new icon by its name.
    fs::path icon;
    for (auto& [height, png] : icons) {
        auto size = std::to_string(height);
        icon = data / "icons/hicolor" / (size + "x" + size) / "apps" /
               (std::string(program_identifier) + ".png");
        TRY(put(icon, png));
    }
    const std::string_view installed(kq_desktop_entry, kq_desktop_entry_end);
    std::string entry(installed);
    replace_all(entry, "\nExec=talvori-kq ", "\nExec=" + exec_argument(program) + " ");
    replace_all(entry, "\nIcon=" + std::string(program_identifier), "\nIcon=" + icon.string());
    TRY(put(data / entry_place(), entry));

    fs::path defaults = config_folder() / "mimeapps.list";
    std::string list;
    if (std::error_code error; fs::exists(defaults, error)) {
        // The user's list of default programs, `mimeapps.list`, may be a symlink. Write to its target, so
        // that the symlink is not replaced.
        defaults = fs::canonical(defaults, error);
        list = TRY(read_file(defaults));
    }
    return write_if_changed(defaults, with_defaults(std::move(list), types_in(installed)));
}

fs::path program_file() {
    if (const char* image = std::getenv("APPIMAGE"); image && *image) return image;
    // Reads the program's path only once. If an update later replaces the running file, the system adds "
    // (deleted)" to the path.
    std::error_code error;
    static const fs::path file = fs::read_symlink("/proc/self/exe", error);
    return file;
}

bool starts_at_login() {
    auto entry = read_file(login_entry());
    // If the user switches off the autostart in the desktop's settings, the desktop does not delete our file.
    // It adds one of two lines to it, "Hidden" or "X-GNOME-Autostart-enabled".
    return entry && entry->contains("\nExec=" + exec_argument(program_file())) &&
           !entry->contains("\nHidden=true") && !entry->contains("\nX-GNOME-Autostart-enabled=false");
}

Result<> set_start_at_login(bool start) {
    if (start)
        return write_if_changed(login_entry(), "[Desktop Entry]\nType=Application\nName=Talvori KQ\nExec=" +
                                                   exec_argument(program_file()) + " --autostart\n");
    std::error_code error;
    fs::remove(login_entry(), error);
    if (error) return fail(error.message());
    return {};
}

}  // namespace kq
