#pragma once

#include <QUrl>
#include <QWebEngineUrlSchemeHandler>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

class QWebEngineProfile;

namespace kq {

// Registers the program's URL schemes. Must be called before the QApplication exists.
void register_schemes();

bool is_from(const QUrl& address, std::string_view origin);

// Lets pages load files with the program's own URL schemes. Our own pages get the files that are built into
// the program. All other files are loaded by the function `PageDoor::file`, if `world` has one. All pages
// that use the same browser profile can load these files.
void serve_schemes(QWebEngineProfile& profile, const PageWorld& world, const Assets& assets,
                   Runtime& runtime);

}  // namespace kq
