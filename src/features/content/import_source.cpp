/*
 * Settles which file an import works on: a "path" that is not blank skips the dialog, otherwise
 * the first chosen file counts, and an empty choice fails with the code for a cancelled import.
 */
#include "features/content/import_source.h"

#include "base/text.h"
#include "base/translations.h"

namespace kq {

Task<std::string> choose_import_source(Desktop& desktop, const IpcRequest& request, std::string title,
                                       FileFilter filter) {
    if (auto path = trimmed_text_at(request.payload, "path"); !path.empty()) co_return path;
    auto chosen = co_await desktop.choose_files(
        {.window = request.window,
         .title = std::move(title),
         .filters = {std::move(filter), {lookup_translation("files.allFiles"), {"*"}}}});
    if (chosen.empty()) co_return fail("Import abgebrochen", failure::import_cancelled);
    co_return chosen.front();
}

}  // namespace kq
