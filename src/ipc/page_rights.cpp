#include "ipc/page_rights.h"

#include "base/web_address.h"

namespace kq {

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
            .may_fetch = [](const std::string& address) { return !reaches_this_computer(address); },
            .open_link = std::move(open_link)};
}

}  // namespace kq
