#pragma once

#include "features/windows/windows.h"

namespace kq {

// What our own pages store in the browser.
inline std::string own_data_folder(const fs::path& data_dir) {
    return data_dir / "pages";
}

// What each kind of page may do. Those that are named here have the doors that they have, and no others.

PageWorld own_pages(const Windows& windows);  // the program's own, which may ask it for everything
PageWorld main_page(const Windows& windows);
PageWorld popout_page(const Windows& windows);  // that the main window's page opens and draws into
PageWorld preview_page(Windows& windows);       // of the web, which the user looks at within the program

}  // namespace kq
