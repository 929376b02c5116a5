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

// Lets the pages of a world load files with the program's own URL schemes. Our own pages get the files that
// are built into the program. All other files are loaded by the function `PageDoor::file`, if the world has
// one. Worlds with the same profile also share these files.
void serve_schemes(QWebEngineProfile& profile, const PageWorld& world, const Assets& assets,
                   Runtime& runtime);

}  // namespace kq
