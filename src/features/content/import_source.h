#pragma once

#include "desktop/desktop.h"

namespace kq {
namespace failure {
inline constexpr std::string_view import_cancelled = "import-cancelled";  // by the user, who knows
}

// What the user wants to import: the member "path" of the request, else a file that he chooses.
Task<std::string> choose_import_source(Desktop& desktop, const IpcRequest& request, std::string title,
                                       FileFilter filter);

}  // namespace kq
