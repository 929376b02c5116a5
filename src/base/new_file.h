#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace kq {

// A file that is written piece by piece in the same folder as its target, and replaces the target at the end.
// So other programs never see an incomplete file. If this object is deleted before the end, the new data are
// deleted, too, and the old file stays.
class NewFile {
  public:
    // Until `finish` is called, the file's name ends with `ending`. `rights` are the permissions of the file.
    // If they are missing, it gets the default permissions for new files.
    static Result<NewFile> create(const fs::path& place, std::string_view ending,
                                  std::optional<mode_t> rights = {});
    // Use this for a document in a folder that the user has chosen. If `place` is a symlink, the file to
    // which it leads is replaced. An existing file keeps its permissions.
    static Result<NewFile> create_document(const fs::path& place, std::string_view ending);

    Result<> write(std::string_view bytes);
    // Moves the content of another file into this one and deletes the other file. On the same disk it is only
    // renamed, so no additional space is needed.
    Result<> take(const fs::path& other);
    // Moves the file to its target. With `flush`, the file is complete even if the system crashes directly
    // afterwards, but for a large file this takes some time.
    Result<> finish(bool flush = true);

    bool replaces() const;  // whether the target file already exists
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
    int file;       // file descriptor; -1 = finished, or moved to another `NewFile`
    bool has_name;  // whether the file already has the name `unfinished`
};

}  // namespace kq
