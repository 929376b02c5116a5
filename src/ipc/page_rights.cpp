#include "ipc/page_rights.h"

#include "base/web_address.h"

namespace kq {
namespace {

// Services at home trust who reaches them.
bool may_fetch_for_preview(const std::string& address, const std::string& asker) {
    auto is_at_home = [](const std::string& each) {
        return reach_of(address_host(each)) == Reach::own_network;
    };
    return !reaches_this_computer(address) && (!is_at_home(address) || is_at_home(asker));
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
