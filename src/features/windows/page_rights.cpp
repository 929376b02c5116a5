#include "features/windows/page_rights.h"

#include "base/web_address.h"
#include "features/windows/links.h"

namespace kq {

PageWorld own_pages(const Windows& windows) {
    return {
        .name = "pages",
        .origin = std::string(own_origin),
        .data_folder = own_data_folder(windows.data_dir),
        .grants = {.notices = true, .clipboard = true, .full_screen = true, .sound = true, .pictures = true},
        .door = windows.door,
        .hears = [](auto&) { return true; },
        .open_link = [&desktop = windows.desktop](
                         auto, const std::string& address) { open_outside(desktop, address); }};
}

PageWorld main_page(const Windows& windows) {
    PageWorld world = own_pages(windows);
    world.grants.camera = true;
    return world;
}

PageWorld popout_page(const Windows& windows) {
    return {.name = "pop-out",
            .origin = std::string(own_origin),
            .data_folder = own_data_folder(windows.data_dir),
            .grants = {.notices = true, .clipboard = true, .full_screen = true, .sound = true},
            .may_load = [](const std::string& address) {
                return address == std::string(own_origin) + "/popout.html";
            }};
}

PageWorld preview_page(Windows& windows) {
    return {
        .name = "preview",
        .data_folder = windows.data_dir / "url-preview",
        .may_load =
            [](const std::string& address) {
                return address == "about:blank" || outside_web_address(address);
            },
        .open_link = [&windows](auto, const std::string& address) { follow_preview_link(windows, address); }};
}

}  // namespace kq
