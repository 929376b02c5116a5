#pragma once

#include <sys/types.h>

#include <optional>
#include <string_view>
#include <utility>

#include "base/files.h"

namespace kq {

// A file that is written piece by piece beside its place and takes it at the end: nobody ever sees half of
// it. When it is given up nothing is left of it, and what was at its place stays.
class NewFile {
  public:
    // Until the end its name has this ending as well. Without `rights` it gets those of the user's new files.
    static Result<NewFile> create(const fs::path& place, std::string_view ending,
                                  std::optional<mode_t> rights = {});
    // For a place that the user has chosen: links lead on, and the rights of a file that is there stay.
    static Result<NewFile> create_document(const fs::path& place, std::string_view ending);

    Result<> write(std::string_view bytes);
    // All of another file, which is gone then. On the same disk there need not be room for two of them.
    Result<> take(const fs::path& other);
    // A file that is flushed first is whole also after a crash; a large one takes its time.
    Result<> finish(bool flush = true);

    bool replaces() const;  // something is at its place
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
    int file;       // -1 = moved on, or finished
    bool has_name;  // `unfinished` is there
};

}  // namespace kq
