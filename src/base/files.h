#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace kq {

namespace fs = std::filesystem;

// Reads a regular file of at most `limit` bytes. Errors are those of `system_error`.
Result<std::string> read_file(const fs::path& file, std::uint64_t limit = 64 << 20);

// So many bytes of disk space are reserved for the user's settings. Pages and plugins of others may not use
// them.
constexpr std::int64_t left_for_settings = 100 << 20;

// Replaces the file atomically: writes a new one beside it, flushes it and renames it. Only the user may read
// the file.
Result<> write_file(const fs::path& file, std::string_view content);

// Like `write_file`, for a choice that also holds without a file, such as "off". If the file cannot be
// written, because the disk is full, it is removed: otherwise the old choice would stay in it.
Result<> write_or_remove(const fs::path& file, std::string_view content);

// Writes an empty file that says something just by being there. This works on a full disk, too, so it is for
// choices that must be kept even then. The file's old content is deleted.
Result<> write_mark(const fs::path& file);

// Like `write_file`, for a document that the user saves at a place of their choice: symlinks are followed,
// and the file keeps its permissions or, if it is new, gets the usual ones.
Result<> write_document(const fs::path& file, std::string_view content);

// Removes what write_file had begun in this folder when its process was killed.
void remove_unfinished_files(const fs::path& folder);

// null when the file is missing, unreadable or no JSON.
Json read_json_file(const fs::path& folder, std::string_view name);

// Indented text; creates the folder when it is missing.
Result<> write_json_file(const fs::path& folder, std::string_view name, const Json& value);

// The one way to change a JSON file that several places write: reads it, lets `change` work on the value
// (null when there is no file) and writes it back, with no other update_json_file of the process in between.
// A value that `change` leaves as it is, is not written.
//
// A file that exists but cannot be understood (no JSON, or not what `expected` accepts) is first kept aside
// as "<name>.damaged-<time>", and null is passed. A file that exists but cannot be read is left alone: that
// is an error.
Result<Json> update_json_file(const fs::path& folder, std::string_view name,
                              const std::function<void(Json&)>& change,
                              const std::function<bool(const Json&)>& expected = {});

}  // namespace kq
