#pragma once

#include <archive.h>
#include <archive_entry.h>

#include <string>
#include <string_view>
#include <vector>

namespace kq {

struct ArchivedFile {
    std::string name;  // the exact path in the archive; folders end with "/"
    std::string content = {};
    std::string link = {};  // the target of a symbolic link
};

// Builds an archive that contains exactly these entries, even if their names are ones that ordinary programs
// never write.
inline std::string make_archive(const std::vector<ArchivedFile>& files,
                                int (*format)(archive*) = archive_write_set_format_zip) {
    std::string bytes;
    auto* writer = archive_write_new();
    format(writer);
    archive_write_set_bytes_per_block(writer, 0);
    archive_write_open(
        writer, &bytes, nullptr,
        [](archive*, void* target, const void* part, std::size_t size) {
            static_cast<std::string*>(target)->append(static_cast<const char*>(part), size);
            return la_ssize_t(size);
        },
        nullptr);
    for (const auto& file : files) {
        auto* entry = archive_entry_new();
        archive_entry_set_pathname(entry, file.name.c_str());
        archive_entry_set_filetype(entry, file.name.ends_with('/') ? AE_IFDIR : AE_IFREG);
        archive_entry_set_perm(entry, 0644);
        archive_entry_set_size(entry, la_int64_t(file.content.size()));
        if (!file.link.empty()) {
            archive_entry_set_filetype(entry, AE_IFLNK);
            archive_entry_set_symlink(entry, file.link.c_str());
        }
        archive_write_header(writer, entry);
        archive_write_data(writer, file.content.data(), file.content.size());
        archive_entry_free(entry);
    }
    archive_write_close(writer);
    archive_write_free(writer);
    return bytes;
}

}  // namespace kq
