#pragma once

#include <string>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// To be called before the QApplication exists, with the program's arguments not yet read.
void prepare_desktop();

// The desktop on Qt. Made and destroyed on the main thread while the QApplication exists; `callbacks` and
// `assets` stay where they are as long as it lives. `first_folder` is the data folder of the world that the
// first window will be in: the browser starts with it.
std::unique_ptr<Desktop> make_qt_desktop(Runtime& runtime, const DesktopCallbacks& callbacks,
                                         const Assets& assets, const std::string& first_folder);

// The screen may go away first, as at some logouts. Qt only says so, and calls exit() next, which would take
// apart what the other threads are at work with: `end` comes before, and ends the process.
void when_the_screen_is_gone(std::function<void()> end);

}  // namespace kq
