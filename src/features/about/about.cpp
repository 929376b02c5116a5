#include "features/about/about.h"

#include <sys/utsname.h>

#include <QString>

#include "base/build_info.h"
#include "base/services.h"
#include "base/text.h"
#include "features/features.h"
#include "features/program.h"
#include "features/windows/windows.h"
#include "session/settings.h"

// The release notes and the list of libraries, which CMakeLists.txt builds into the program.
extern "C" const char kq_notes_de[], kq_notes_de_end[], kq_notes_en[], kq_notes_en_end[];
extern "C" const char kq_packages[], kq_packages_end[];

namespace kq {
namespace {

std::string system_name() {
    std::string name = "Linux";
    for (std::string_view line : split(read_file("/etc/os-release").value_or(""), '\n'))
        if (line.starts_with("PRETTY_NAME=")) {
            name = line.substr(12);
            replace_all(name, "\"", "");
        }
    utsname system{};
    ::uname(&system);
    return name + " (Build " + system.release + ")";
}

Json about(const std::string& channel, const std::string& browser_version) {
    utsname system{};
    ::uname(&system);
    return {{"productName", product_name},
            {"version", client_version},
            {"protocolVersion", client_version},
            {"buildTimestamp", build_timestamp},
            {"timestamp", build_timestamp},
            {"buildIndex", 0},
            {"buildType", "release"},
            {"channel", channel},
            {"electronVersion", ""},
            {"shellVersion", std::string("Qt ") + qVersion()},
            {"webviewVersion", browser_version},
            {"os", system_name()},
            {"arch", system.machine},
            {"packages", parse_json({kq_packages, kq_packages_end}).value_or(Json::object())},
            {"isPortable", false},
            {"installAvailable", false}};
}

// The names of the outside services for which an address is set. Pages do not offer the functions of a
// service without an address.
Json usable(const Services& services) {
    Json names = Json::array();
    for (auto [name, address] : {std::pair("forum", &services.forum),
                                 {"serverList", &services.server_list},
                                 {"updates", &services.updates},
                                 {"catalog", &services.catalog},
                                 {"reports", &services.reports},
                                 {"nicknames", &services.nicknames},
                                 {"videos", &services.videos}})
        if (!address->empty()) names.push_back(name);
    return names;
}

}  // namespace

std::string release_notes(std::string_view language) {
    bool german = ascii_lower(language).starts_with("de");
    std::string notes =
        german ? std::string(kq_notes_de, kq_notes_de_end) : std::string(kq_notes_en, kq_notes_en_end);
    replace_all(notes, "\n", "\r\n");
    return "\uFEFF" + notes;
}

void add_about(Program& program) {
    program.windows.add({"dialog-about", {680, 640}, {560, 480}, "window.about"});
    program.windows.add({"dialog-changelog", {780, 680}, {560, 420}, "window.changelog"});
    auto answer = [&](std::string channel, auto work) {
        program.router.add(std::move(channel),
                           [work](IpcRequest& request) -> Task<Json> { co_return work(request); });
    };
    answer("app:get-changelog", [](IpcRequest& request) {
        return Json(release_notes(request.payload.is_string() ? request.payload.get<std::string>() : "de"));
    });
    answer("app:get-version", [](auto&) {
        return Json{{"version", client_version}, {"timestamp", build_timestamp}, {"name", product_name}};
    });
    answer("app:list-services", [&program](auto&) { return usable(program.services); });
    answer("native:get-status", [](auto&) {
        return Json{{"connection", true}, {"voice", true},       {"dns", true},
                    {"ppt", true},        {"nativeVoice", true}, {"product", product_name}};
    });
    answer("native:smoke-test", [](auto&) { return Json{{"ok", true}}; });
    program.router.add("app:get-about-info", [&program](IpcRequest&) -> Task<Json> {
        co_return co_await program.runtime.on_pool([&program, channel = update_channel(program.settings)] {
            return about(channel, program.browser_version);
        });
    });
}

}  // namespace kq
