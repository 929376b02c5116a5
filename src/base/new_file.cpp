#include "base/new_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <string>
#include <system_error>
#include <vector>

#include "base/data_folder.h"
#include "base/system_error.h"
#include "base/write_all.h"

namespace kq {
namespace {

constexpr std::size_t longest_name = 255;

}  // namespace

Result<NewFile> NewFile::create(const fs::path& place, std::string_view ending,
                                std::optional<mode_t> rights) {
    TRY(expect_data_folder(place));
    auto name = place.filename().string();
    name.resize(std::min(name.size(), longest_name - ending.size()));
    auto unfinished = place.parent_path() / name.append(ending);
    const mode_t mode = rights ? 0600 : 0666;
    // Most disks support files without a name. If the program is killed, such a file disappears by itself.
    auto folder = place.has_parent_path() ? place.parent_path() : fs::path(".");
    int file = ::open(folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, mode);
    bool has_name = file < 0;
    if (has_name) file = ::open(unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    if (file < 0) return system_error();
    NewFile made(place, std::move(unfinished), file, has_name);
    // Some disks cannot store a file's permissions, so ignore these two errors. Network shares without
    // permissions return EOPNOTSUPP. Disks of other systems return EPERM, because all of their files belong
    // to the user who has mounted the disk.
    if (rights && ::fchmod(file, *rights) != 0 && errno != EOPNOTSUPP && errno != EPERM)
        return system_error();
    return made;
}

Result<NewFile> NewFile::create_document(const fs::path& place, std::string_view ending) {
    std::error_code error;
    // follows symlinks; `error` is set if there is no file, or if the symlink is broken
    fs::path target = fs::canonical(place, error);
    struct stat info{};
    if (error || ::stat(target.c_str(), &info) != 0) return create(place, ending);
    if (!S_ISREG(info.st_mode)) return system_error(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
    if (::access(target.c_str(), W_OK) != 0) return system_error();  // the user has write-protected the file
    return create(target, ending, info.st_mode & 0777);
}

Result<> NewFile::write(std::string_view bytes) {
    return write_all(file, bytes);
}

Result<> NewFile::take(const fs::path& other) {
    struct stat info{};
    if (::fstat(file, &info) != 0 || ::chmod(other.c_str(), info.st_mode & 0777) != 0) return system_error();
    int taken = ::open(other.c_str(), O_WRONLY | O_CLOEXEC);
    if (taken < 0) return system_error();
    if (::rename(other.c_str(), unfinished.c_str()) == 0) {
        ::close(std::exchange(file, taken));
        has_name = true;
        return {};
    }
    int error = errno;
    ::close(taken);
    if (error != EXDEV) return system_error(error);

    std::ifstream source(other, std::ios::binary);
    std::vector<char> piece(1 << 20);
    do {
        source.read(piece.data(), std::streamsize(piece.size()));
        TRY(write({piece.data(), std::size_t(source.gcount())}));
    } while (source);
    if (!source.eof()) return system_error(EIO);
    ::unlink(other.c_str());
    return {};
}

Result<> NewFile::finish(bool flush) {
    if (flush && ::fdatasync(file) != 0) return system_error();
    if (!has_name) {
        auto nameless = "/proc/self/fd/" + std::to_string(file);
        if (::linkat(AT_FDCWD, nameless.c_str(), AT_FDCWD, unfinished.c_str(), AT_SYMLINK_FOLLOW) != 0)
            return system_error();
        has_name = true;
    }
    // Some disks report only at `close` that they are full.
    if (::close(std::exchange(file, -1)) != 0 || ::rename(unfinished.c_str(), place.c_str()) != 0) {
        int error = errno;
        ::unlink(unfinished.c_str());
        return system_error(error);
    }
    return {};
}

bool NewFile::replaces() const {
    std::error_code error;
    return fs::exists(place, error);
}

NewFile::~NewFile() {
    if (file < 0) return;
    ::close(file);
    if (has_name) ::unlink(unfinished.c_str());
}

}  // namespace kq
