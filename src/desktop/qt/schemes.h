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

bool is_from(const QUrl& address, std::string_view origin);

// Lets the pages of a world load what is theirs: our own pages those that the program brings, and all with a
// door the files behind it. Worlds that share a profile share these, too.
void serve_schemes(QWebEngineProfile& profile, const PageWorld& world, const Assets& assets,
                   Runtime& runtime);

}  // namespace kq
