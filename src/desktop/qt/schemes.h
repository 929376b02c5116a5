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

// Lets the pages of a world load their files: our own pages get the files that the program brings, and pages
// with a door get the files behind it. Worlds that share a profile share these files, too.
void serve_schemes(QWebEngineProfile& profile, const PageWorld& world, const Assets& assets,
                   Runtime& runtime);

}  // namespace kq
