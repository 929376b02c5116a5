#pragma once

#include "features/windows/windows.h"

namespace kq {

// What the main window shows, kept under "view" in the settings. Pages may add members of their own.

Json read_view_preferences(const Settings& settings);

struct ViewChange {
    Json before;
    Json after;
};
// Changes the members that `patch` has. Telling the pages is the caller's business.
ViewChange change_view_preferences(Settings& settings, const Json& patch);

// The same for a page: all pages hear of it, and the channel tree's window follows.
Task<Json> patch_view_preferences(Windows& windows, Json patch);

// At start: the windows that were open when the program ended.
Task<> restore_windows(Windows& windows, bool unasked);

}  // namespace kq
