#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "desktop/desktop.h"

namespace kq {

inline constexpr std::string_view program_icon = "/brand/logo-128.png";

// A file of the frontend, which is compressed with brotli and built into the program. `path` is like
// "/assets/index.js".
struct PackedFile {
    const char* path;
    const char* begin;
    const char* end;
};

// The frontend's files, which are built into the program. They stay compressed in memory, so each read
// unpacks a file again. Thread-safe.
class Assets {
  public:
    explicit Assets(std::span<const PackedFile> files) : files(files) {}  // sorted by path

    std::optional<std::string> read(std::string_view path) const;

    // Returns the file for the path of a URL. Tries the path itself, then with ".html" and "/index.html"
    // added. If no file fits, returns the start page, which then shows the view that the URL names.
    std::optional<PageFile> page_file(std::string_view address_path) const;

  private:
    std::span<const PackedFile> files;
};

}  // namespace kq
