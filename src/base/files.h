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

// Reads a regular file. Fails if it has more than `limit` bytes. Other errors come from `system_error`.
Result<std::string> read_file(const fs::path& file, std::uint64_t limit = 64 << 20);

// This much disk space stays free for the user's settings, in bytes. Plugins, and pages that are not part of
// the program, must not use it.
constexpr std::int64_t left_for_settings = 100 << 20;

// Replaces the file atomically: it writes a new file in the same folder, flushes it to the disk and renames
// it. Only the user can read the file.
Result<> write_file(const fs::path& file, std::string_view content);

// Like `write_file`, but for a setting whose default is the safe choice, such as "off". If the new choice
// cannot be written, for example because the disk is full, the file is deleted. Then the default is used, and
// not the old choice.
Result<> write_or_remove(const fs::path& file, std::string_view content);

// Stores a choice as an empty file: the choice is "yes" if the file exists. An empty file can be created even
// if the disk is full, so use this for choices that must never be lost. If the file already exists, its
// content is deleted.
Result<> write_marker_file(const fs::path& file);

// Like `write_file`, but for a document that the user saves in a folder of their choice. It follows symlinks.
// An existing file keeps its permissions, and a new one gets the system's default permissions.
Result<> write_document(const fs::path& file, std::string_view content);

// Deletes unfinished files in this folder. They remain if a process is killed while it runs write_file.
void remove_unfinished_files(const fs::path& folder);

// Returns null if the file is missing, cannot be read, or is not JSON.
Json read_json_file(const fs::path& folder, std::string_view name);

// Writes a JSON file with indented text. Creates the folder if it is missing.
Result<> write_json_file(const fs::path& folder, std::string_view name, const Json& value);

// Changes a JSON file. Always use this function if several parts of the program write to the same file. It
// reads the file, calls `change` with its value (null if there is no file), and writes the new value.
// Meanwhile no other update_json_file in this process can change the file. If `change` has changed nothing,
// nothing is written.
//
// If the file exists but is not valid JSON, or `expected` returns false for it, it is first copied to
// "<name>.damaged-<time>", and `change` gets null. If the file exists but cannot be read, it is not changed,
// and the function fails.
Result<Json> update_json_file(const fs::path& folder, std::string_view name,
                              const std::function<void(Json&)>& change,
                              const std::function<bool(const Json&)>& expected = {});

}  // namespace kq
