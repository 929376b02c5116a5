#pragma once

#include <string_view>

#include "base/files.h"

namespace kq {

// The servers that the user has saved: "bookmarks.json" in the data folder, a list of records with "id",
// "label", "address" and whatever else the pages store there, passwords included. All functions block and are
// thread-safe.

Json list_bookmarks(const fs::path& data_dir);
// `save_bookmark` adds a bookmark, or replaces the one with the same id. `save_bookmark`, `delete_bookmark`
// and `import_bookmarks_file` return the whole list of bookmarks.
Result<Json> save_bookmark(const fs::path& data_dir, const Json& bookmark);
Result<Json> delete_bookmark(const fs::path& data_dir, std::string_view id);
Result<Json> import_bookmarks_file(const fs::path& data_dir, const fs::path& file);
// Writes the bookmarks into a file, and returns how many: {"count"}.
Result<Json> export_bookmarks_file(const fs::path& data_dir, const fs::path& file, bool with_passwords);

// Imports bookmarks of version 2 of the program from `file`, except those that the user already has.
// `identity_ids` maps the old ids of identities to their present ids. Returns {"imported", "skipped"}.
Result<Json> import_old_bookmarks(const fs::path& data_dir, const fs::path& file, const Json& identity_ids);

}  // namespace kq
