#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace kq {

// A file that is written piece by piece beside its final place and moved there at the end, so that nobody
// ever sees half of it. If it is abandoned, nothing is left of it, and the old file stays.
class NewFile {
  public:
    // Until `finish`, the file's name also has this `ending`. Without `rights` the file gets the usual
    // permissions of the user's new files.
    static Result<NewFile> create(const fs::path& place, std::string_view ending,
                                  std::optional<mode_t> rights = {});
    // For a place that the user has chosen: symlinks are followed, and an existing file keeps its
    // permissions.
    static Result<NewFile> create_document(const fs::path& place, std::string_view ending);

    Result<> write(std::string_view bytes);
    // Takes over the whole content of another file and removes that file. On the same disk it is only
    // renamed, so there need not be space for two of them.
    Result<> take(const fs::path& other);
    // Moves the file to its final place. With `flush` the file is complete even after a crash of the system,
    // but for a large file that takes a while.
    Result<> finish(bool flush = true);

    bool replaces() const;  // whether there is already a file at its place
    const fs::path& beside() const { return unfinished; }

    NewFile(NewFile&& other) noexcept
        : place(std::move(other.place)),
          unfinished(std::move(other.unfinished)),
          file(std::exchange(other.file, -1)),
          has_name(other.has_name) {}
    ~NewFile();

  private:
    NewFile(fs::path place, fs::path unfinished, int file, bool has_name)
        : place(std::move(place)), unfinished(std::move(unfinished)), file(file), has_name(has_name) {}

    fs::path place, unfinished;
    int file;       // -1 = finished, or moved to another `NewFile`
    bool has_name;  // the file has the name `unfinished`
};

}  // namespace kq
