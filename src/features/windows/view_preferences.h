#pragma once

#include "features/windows/windows.h"

namespace kq {

// What the main window shows, kept under "view" in the settings. Pages may add members of their own.

Json read_view_preferences(const Settings& settings);

struct ViewChange {
    Json before;
    Json after;
};
// Changes the members that `patch` has. The caller has to tell the pages.
ViewChange change_view_preferences(Settings& settings, const Json& patch);

// Like `change_view_preferences`, for a request of a page: it tells all pages, and opens or closes the window
// of the channel tree.
Task<Json> patch_view_preferences(Windows& windows, Json patch);

// Opens the windows that were open when the program last ended. `unasked` is true if the program starts
// hidden, or after an update. Then no window takes the keyboard focus.
Task<> restore_windows(Windows& windows, bool unasked);

}  // namespace kq
