#pragma once

#include "desktop/desktop.h"

namespace kq {
namespace failure {
// The user has cancelled the import, so pages show no error.
inline constexpr std::string_view import_cancelled = "import-cancelled";
}  // namespace failure

// What the user wants to import: the member "path" of the request, else a file that the user picks in a
// dialog.
Task<std::string> choose_import_source(Desktop& desktop, const IpcRequest& request, std::string title,
                                       FileFilter filter);

}  // namespace kq
