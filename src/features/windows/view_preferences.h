#pragma once

#include "features/windows/windows.h"

namespace kq {

// What the main window shows, kept under "view" in the settings. Pages may add members of their own.

Task<Json> read_view_preferences(Windows& windows);

struct ViewChange {
    Json before;
    Json after;
    Result<> stored = {};  // until the program ends, the change holds even so
};
// Changes the members that `patch` has and stores them. Telling the pages is the caller's business.
Task<ViewChange> change_view_preferences(Windows& windows, Json patch);

// Once more what could not be stored.
Task<> save_view_preferences(Windows& windows);

// The same for a page: all pages hear of it, and the channel tree's window follows.
Task<Json> patch_view_preferences(Windows& windows, Json patch);

// At start: the windows that were open when the program ended.
Task<> restore_windows(Windows& windows);

}  // namespace kq
