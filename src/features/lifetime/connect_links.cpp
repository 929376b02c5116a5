#include "features/lifetime/connect_links.h"

namespace kq {

void ConnectLinks::accept(const std::vector<std::string>& arguments) {
    for (const std::string& argument : arguments) {
        auto link = parse_connect_link(argument);
        if (!link) continue;
        send_to_window(windows, "main", "app:on-connect-url", connect_link_json(*link));
        latest = link->raw;
        pending = std::move(link);
    }
}

std::optional<ConnectLink> ConnectLinks::take(const std::string& window) {
    if (window != "main") return {};
    return std::exchange(pending, std::nullopt);
}

std::optional<std::string> ConnectLinks::current(const std::string& window) const {
    return window == "main" ? latest : std::nullopt;
}

}  // namespace kq
