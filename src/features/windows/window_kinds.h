#pragma once

#include <string_view>

#include "desktop/desktop.h"

namespace kq {

// What is fixed about each kind of secondary window. There is one window of a kind at a time.
struct WindowKind {
    std::string_view label;
    std::string_view background;
    std::string_view title_key;  // empty: the window names itself
    Size size;
    Size minimum;
};

const WindowKind* find_window_kind(std::string_view label);  // nullptr when there is no such kind
const WindowKind* find_dialog_kind(std::string_view name);   // "about" gives "dialog-about"

}  // namespace kq
