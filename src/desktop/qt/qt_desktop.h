#pragma once

#include <string>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// Must be called before the QApplication exists, and before the program's arguments are read.
void prepare_desktop();

// The desktop on Qt. Made and destroyed on the main thread while the QApplication exists; `callbacks` and
// `assets` must outlive it. `first_folder` is the data folder of the world that the first window will be in:
// the browser starts with it.
std::unique_ptr<Desktop> make_qt_desktop(Runtime& runtime, const DesktopCallbacks& callbacks,
                                         const Assets& assets, const std::string& first_folder);

// The connection to the screen may end before the program, as at some logouts. Qt only reports that and then
// calls exit(), which would destroy what the other threads still use. `end` is called before that, and ends
// the process.
void when_the_screen_is_gone(std::function<void()> end);

}  // namespace kq
