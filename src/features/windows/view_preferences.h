#pragma once

#include "features/windows/windows.h"

namespace kq {

// The view preferences: what the main window shows. They are stored under "view" in the settings. Pages may
// add further members.

Json read_view_preferences(const Settings& settings);

struct ViewChange {
    Json before;
    Json after;
};
// Changes only the members that `patch` contains. The pages are not told: the caller has to do that.
ViewChange change_view_preferences(Settings& settings, const Json& patch);

// Like `change_view_preferences`, for a request of a page: it tells all pages, and opens or closes the window
// of the channel tree.
Task<Json> patch_view_preferences(Windows& windows, Json patch);

// Opens the windows that were open when the program last ended. `unasked` is true if the program starts
// hidden, or after an update. Then no window takes the keyboard focus.
Task<> restore_windows(Windows& windows, bool unasked);

}  // namespace kq
