#pragma once

#include <filesystem>

#include "desktop/assets.h"
#include "desktop/desktop.h"
#include "runtime/runtime.h"

namespace kq {

// To be called before the QApplication exists, with the program's arguments not yet read.
void prepare_desktop();

// The desktop on Qt. Made and destroyed on the main thread while the QApplication exists; `callbacks` and
// `assets` stay where they are as long as it lives. Browser data of our pages lie below `data_folder`.
std::unique_ptr<Desktop> make_qt_desktop(Runtime& runtime, const DesktopCallbacks& callbacks,
                                         const Assets& assets, std::filesystem::path data_folder);

}  // namespace kq
