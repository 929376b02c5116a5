#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "desktop/desktop.h"

namespace kq {

inline constexpr std::string_view program_icon = "/brand/logo-128.png";

// One file of the frontend as it lies in the program: "/assets/index.js", compressed with brotli.
struct PackedFile {
    const char* path;
    const char* begin;
    const char* end;
};

// The frontend's files inside the program. They stay compressed, and each read unpacks the file again.
// Thread-safe.
class Assets {
  public:
    explicit Assets(std::span<const PackedFile> files) : files(files) {}  // sorted by path

    std::optional<std::string> read(std::string_view path) const;

    // What a page gets for an address path: the file itself, with ".html" or "/index.html" behind it, or else
    // the start page, which then shows the view that the address names.
    std::optional<PageFile> page_file(std::string_view address_path) const;

  private:
    std::span<const PackedFile> files;
};

}  // namespace kq
