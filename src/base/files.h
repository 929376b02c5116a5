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

// A regular file of at most `limit` bytes. The error text is the system's.
Result<std::string> read_file(const fs::path& file, std::uint64_t limit = 64 << 20);

// So many bytes of a disk stay free for the user's settings: what pages and plugins of others store ends
// there.
constexpr std::int64_t left_for_settings = 100 << 20;

// Replaces the file: written beside it, flushed, renamed. Nobody ever sees half of it. Readable by the user
// only.
Result<> write_file(const fs::path& file, std::string_view content);

// As write_file, for a choice that also holds when there is no file, as "off" does. On a full disk the file
// is removed: the choice before would stand in it.
Result<> write_or_remove(const fs::path& file, std::string_view content);

// An empty file, which says something by being there. It finds room on a full disk, so it keeps the choices
// that must survive one. What stood in the file is gone.
Result<> write_mark(const fs::path& file);

// As write_file, for a file of the user's that he has chosen a place for: links lead on, and rights stay as
// they are or become the usual ones.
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
