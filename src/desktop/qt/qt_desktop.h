#pragma once

#include <string>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// Prepares Qt and the browser, for example their log messages and the program's URL schemes. Call this before
// the QApplication is created and before the program reads its arguments.
void prepare_desktop();

// Creates the desktop with Qt. Create and delete it on the main thread while the QApplication exists.
// `callbacks` and `assets` must live longer than the desktop. `first_folder` is the folder in which the page
// that opens first stores its data. The browser starts with the profile in this folder.
std::unique_ptr<Desktop> make_qt_desktop(Runtime& runtime, const DesktopCallbacks& callbacks,
                                         const Assets& assets, const std::string& first_folder);

// The program can lose the connection to the screen, for example when the user logs out. Qt then calls
// exit(), which would delete objects that other threads still use. So `end` is called first, and must end the
// process.
void when_the_screen_is_gone(std::function<void()> end);

}  // namespace kq
