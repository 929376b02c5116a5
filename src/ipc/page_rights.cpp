#include "ipc/page_rights.h"

#include <algorithm>

#include "base/web_address.h"

namespace kq {
namespace {

// Whether this host name belongs to the user's own network. Such names cannot exist on the internet.
bool is_private_name(std::string_view host) {
    while (host.ends_with('.')) host.remove_suffix(1);
    constexpr std::string_view endings[] = {".local", ".lan", ".internal", ".home.arpa", ".localdomain"};
    return (!host.empty() && host.find_first_of(".:") == host.npos) ||
           std::ranges::any_of(endings, [&](auto ending) { return host.ends_with(ending); });
}

// The preview can never load anything from this computer. Pages from the internet cannot load anything from
// the user's own network, either, because services there trust everybody who can reach them.
bool may_fetch_for_preview(const std::string& address, const std::string& asker) {
    auto is_in_own_network = [](const std::string& each) {
        auto host = address_host(each);
        return reach_of(host) == Reach::own_network || is_private_name(host);
    };
    return !reaches_this_computer(address) && (!is_in_own_network(address) || is_in_own_network(asker));
}

}  // namespace

PageWorld own_pages(const fs::path& data_dir, std::shared_ptr<const PageDoor> door, OpenLink open_link) {
    return {
        .name = "pages",
        .origin = std::string(own_origin),
        .data_folder = own_data_folder(data_dir),
        .grants = {.notices = true, .clipboard = true, .full_screen = true, .sound = true, .pictures = true},
        .door = std::move(door),
        .hears = [](auto&) { return true; },
        .open_link = std::move(open_link)};
}

PageWorld main_page(PageWorld own) {
    own.grants.camera = true;
    return own;
}

PageWorld popout_page(const fs::path& data_dir) {
    return {.name = "pop-out",
            .origin = std::string(own_origin),
            .data_folder = own_data_folder(data_dir),
            .grants = {.notices = true, .clipboard = true, .full_screen = true, .sound = true},
            .may_load = [](const std::string& address) {
                return address.starts_with(std::string(own_origin) + "/popout.html#");
            }};
}

PageWorld preview_page(const fs::path& data_dir, OpenLink open_link) {
    return {.name = "preview",
            .data_folder = data_dir / "url-preview",
            .may_load =
                [](const std::string& address) {
                    return address == "about:blank" || outside_web_address(address);
                },
            .may_fetch = may_fetch_for_preview,
            .open_link = std::move(open_link)};
}

}  // namespace kq
