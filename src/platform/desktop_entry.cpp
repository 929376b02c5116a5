#include "platform/desktop_entry.h"

#include <cstdlib>

#include "base/build_info.h"
#include "base/settings.h"
#include "base/text.h"

namespace kq {
namespace {

// Quoted for an Exec line, where "%" begins a field code and the value's own escapes come on top.
std::string exec_argument(std::string text) {
    for (const char* special : {"\\", "\"", "`", "$"})
        replace_all(text, special, std::string("\\") + special);
    replace_all(text, "\\", "\\\\");
    replace_all(text, "%", "%%");
    return "\"" + text + "\"";
}

Result<> write_if_changed(const fs::path& file, const std::string& content) {
    if (auto old = read_file(file); old && *old == content) return {};
    std::error_code ignored;  // the writing will tell
    fs::create_directories(file.parent_path(), ignored);
    return write_file(file, content);
}

// The user's list of default programs, with ours for the kinds that have none.
std::string with_defaults(std::string list, const std::vector<std::string>& types) {
    constexpr std::string_view group = "[Default Applications]\n";
    if (!list.empty() && !list.ends_with('\n')) list += '\n';
    if (!list.contains(group)) list += group;
    std::string added;
    for (const std::string& type : types)
        if (!("\n" + list).contains("\n" + type + "="))
            added += type + "=" + program_identifier + ".desktop\n";
    return list.insert(list.find(group) + group.size(), added);
}

fs::path login_entry() {
    return config_folder() / "autostart" / (std::string(program_identifier) + ".desktop");
}

}  // namespace

Result<> register_program(const fs::path& program, const std::map<int, std::string>& icons,
                          const std::vector<std::string>& link_schemes) {
    std::vector<std::string> types;
    for (const std::string& scheme : link_schemes) types.push_back("x-scheme-handler/" + scheme);
    std::string type_list;
    for (const std::string& type : types) type_list += type + ";";

    fs::path data = user_data_folder();
    fs::path icon;  // the largest; by its place, since panels know no name that has come after them
    for (auto& [height, png] : icons) {
        auto size = std::to_string(height);
        icon = data / "icons/hicolor" / (size + "x" + size) / "apps" /
               (std::string(program_identifier) + ".png");
        TRY(write_if_changed(icon, png));
    }
    TRY(write_if_changed(
        data / "applications" / (std::string(program_identifier) + ".desktop"),
        "[Desktop Entry]\nType=Application\nName=Talvori KQ\nExec=" + exec_argument(program) +
            " %u\nIcon=" + icon.string() +
            "\nCategories=Network;Chat;\nStartupNotify=true\nStartupWMClass=talvori-kq\nMimeType=" +
            type_list + "\n"));

    fs::path defaults = config_folder() / "mimeapps.list";
    std::string list;
    if (std::error_code error; fs::exists(defaults, error)) {
        defaults = fs::canonical(defaults, error);  // it may be a link into a folder that is kept elsewhere
        list = TRY(read_file(defaults));
    }
    return write_if_changed(defaults, with_defaults(std::move(list), types));
}

fs::path program_file() {
    if (const char* image = std::getenv("APPIMAGE"); image && *image) return image;
    // Asked once: when a newer file has replaced ours, the system adds " (deleted)" to the name.
    std::error_code error;
    static const fs::path file = fs::read_symlink("/proc/self/exe", error);
    return file;
}

bool starts_at_login() {
    auto entry = read_file(login_entry());
    // The settings of desktops switch it off in one of two ways.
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
