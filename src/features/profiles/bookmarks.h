#pragma once

#include <string_view>

#include "base/files.h"

namespace kq {

// The servers that the user has saved: "bookmarks.json" in the data folder, a list of records with "id",
// "label", "address" and whatever else the pages keep there, passwords included. The functions block and may
// run side by side.

Json list_bookmarks(const fs::path& data_dir);
// Replaces the one with the same id, or adds it. Answers with the whole list, like the next two.
Result<Json> save_bookmark(const fs::path& data_dir, const Json& bookmark);
Result<Json> delete_bookmark(const fs::path& data_dir, std::string_view id);
Result<Json> import_bookmarks_file(const fs::path& data_dir, const fs::path& file);
// {"count"}
Result<Json> export_bookmarks_file(const fs::path& data_dir, const fs::path& file, bool with_passwords);

// Adds the bookmarks of version 2 of the program that are not here yet, with our ids of their identities:
// {"imported", "skipped"}.
Result<Json> import_old_bookmarks(const fs::path& data_dir, const fs::path& file, const Json& identity_ids);

}  // namespace kq
