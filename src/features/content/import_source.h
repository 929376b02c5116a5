#pragma once

#include "desktop/desktop.h"

namespace kq {
namespace failure {
// The user has cancelled the import, so pages show no error.
inline constexpr std::string_view import_cancelled = "import-cancelled";
}  // namespace failure

// Returns the path that the user wants to import: the member "path" of the request. If the request has none,
// the user picks a file in a dialog.
Task<std::string> choose_import_source(Desktop& desktop, const IpcRequest& request, std::string title,
                                       FileFilter filter);

}  // namespace kq
