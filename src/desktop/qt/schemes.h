#pragma once

#include <QUrl>
#include <QWebEngineUrlSchemeHandler>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

class QWebEngineProfile;

namespace kq {

// Makes the program's schemes known; before the QApplication exists.
void register_schemes();

QUrl own_page(std::string_view page);  // "index.html#/settings"
bool is_own_page(const QUrl& address);

// Lets the pages of a profile load our pages and the files that the program serves.
void serve_schemes(QWebEngineProfile& profile, const Assets& assets, Runtime& runtime,
                   const DesktopCallbacks& callbacks);

}  // namespace kq
