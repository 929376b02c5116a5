#include "base/services.h"

#include <cstdlib>

#include "base/build_info.h"
#include "base/text.h"

namespace kq {

Services read_services(const Json& settings) {
    return read_services(settings, build_services);
}

Services read_services(const Json& settings, std::string_view of_build) {
    const Json* own = member(settings, "services");
    const Json others = parse_json(of_build).value_or(nullptr);
    auto value = [&](std::string_view name) {
        auto chosen = own ? trimmed_text_at(*own, name) : "";
        return chosen.empty() ? text_at(others, name) : chosen;
    };
    auto without_end = [](std::string_view address) {
        address = trim(address);
        while (address.ends_with('/')) address.remove_suffix(1);
        return std::string(address);
    };
    auto address = [&](std::string_view name) { return without_end(value(name)); };
    const char* variable = std::getenv("TALVORI_NEWS_TICKER_URL");
    auto news = without_end(variable ? variable : "");
    auto updates = address("updates");
    return {.forum = address("forum"),
            .forum_keys = value("forumKeys"),
            .server_list = address("serverList"),
            .updates = updates.empty() ? std::string(update_service) : updates,
            .news = news.empty() ? address("news") : news,
            .catalog = address("catalog"),
            .licence = address("licence"),
            .reports = address("reports"),
            .games = address("games"),
            .nicknames = address("nicknames"),
            .videos = address("videos")};
}

Result<std::string> service_url(const std::string& service, std::string_view path) {
    if (service.empty()) return fail("failure.serviceMissing");
    return service + std::string(path);
}

}  // namespace kq
