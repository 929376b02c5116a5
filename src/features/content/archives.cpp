#include "features/content/archives.h"

#include <archive.h>
#include <archive_entry.h>
#include <locale.h>
#include <sys/stat.h>

#include <QString>
#include <array>
#include <cerrno>
#include <fstream>
#include <spanstream>
#include <system_error>

#include "base/data_folder.h"
#include "base/log.h"
#include "base/system_error.h"
#include "base/text.h"
#include "features/content/deflate64.h"

namespace kq {
namespace {

using Reader = std::unique_ptr<archive, decltype(&archive_read_free)>;

// Sets the thread's locale to UTF-8 while this object exists. The archive library returns file names in the
// encoding of the locale, and the program needs them in UTF-8.
class Utf8Locale {
  public:
    Utf8Locale() : utf8(::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), before(::uselocale(utf8)) {}
    ~Utf8Locale() {
        ::uselocale(before);
        if (utf8) ::freelocale(utf8);
    }
    Utf8Locale(const Utf8Locale&) = delete;

  private:
    locale_t utf8, before;
};

std::unexpected<Error> reader_error(archive* reader) {
    if (const char* text = archive_error_string(reader)) log_warning("[archives] " + valid_text(text));
    return fail("failure.archiveDamaged", failure::archive);
}

std::unexpected<Error> file_error() {
    return system_error(errno ? errno : EIO);
}

std::unexpected<Error> too_large() {
    return fail("failure.archiveLarge", failure::archive);
}

// Returns an entry's name in UTF-8. Old programs write names in another encoding (code page 437), and the
// archive does not mark them.
std::string readable_name(std::string_view name) {
    static constexpr std::u16string_view upper_half =
        u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
        u"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
    static_assert(upper_half.size() == 128);
    if (QByteArrayView(name.data(), qsizetype(name.size())).isValidUtf8()) return std::string(name);
    QString text;
    for (unsigned char byte : name) text += QChar(byte < 128 ? char16_t(byte) : upper_half[byte - 128]);
    return text.toStdString();
}

// The path to which an entry is unpacked, relative to the target folder; nullopt if the entry's path is not
// allowed.
std::optional<fs::path> place_of(std::string_view name, const ArchiveLimits& limits) {
    constexpr std::size_t longest_segment = 255;
    std::string slashes(name);
    std::ranges::replace(slashes, '\\', '/');
    bool has_drive = slashes.size() > 1 && slashes[1] == ':';
    if (slashes.starts_with('/') || has_drive || (limits.complete && slashes.contains(':')) ||
        slashes.size() > limits.path_length)
        return {};
    std::vector<std::string_view> segments;
    for (auto segment : split(slashes, '/')) {
        if (segment.empty() || segment == ".") continue;
        if (segment.size() > longest_segment) return {};
        if (segment != "..") {
            segments.push_back(segment);
        } else {
            if (segments.empty()) return {};
            segments.pop_back();
        }
    }
    if (segments.empty() || segments.size() > limits.depth) return {};
    fs::path place;
    for (auto segment : segments) place /= segment;
    return place;
}

// Whether this is a file of the folder that macOS adds to its archives. Such files are skipped, because only
// macOS can use them.
bool is_for_macs(const std::optional<fs::path>& place) {
    return place && *place->begin() == "__MACOSX";
}

// Whether this is the entry "./", with which an archive of a whole folder begins. It stands for the folder
// itself, and is skipped without an error.
bool is_top(std::string_view name) {
    return name == "." || name == "./";
}

// Unpacks the archive's current entry into the file `place`. `room` is the number of bytes that may still be
// unpacked. It is reduced by the size of the file. `source` has the raw bytes of the archive, which our own
// Deflate64 decoder needs.
Result<> write_entry(archive* reader, archive_entry* entry, std::streambuf& source, const fs::path& place,
                     std::uint64_t& room) {
    std::ofstream file(place, std::ios::binary | std::ios::trunc);
    if (!file) return file_error();
    std::uint64_t size = 0;
    auto add = [&](std::string_view piece) -> Result<> {
        if (piece.size() > room) return too_large();
        room -= piece.size();
        size += piece.size();
        return file.write(piece.data(), std::streamsize(piece.size())) ? Result<>() : file_error();
    };
    // Unpack Deflate64 with our own decoder. It is the one ZIP method that the library recognises but cannot
    // unpack. At this point the library has read up to the beginning of the entry's content.
    if (std::string_view(archive_format_name(reader)).ends_with("(deflation-64-bit)")) {
        Result<> outcome;
        source.pubseekpos(archive_filter_bytes(reader, 0), std::ios::in);
        bool whole = inflate64(source, [&](std::string_view piece) { return bool(outcome = add(piece)); });
        TRY(std::move(outcome));
        if (!whole || size != std::uint64_t(archive_entry_size(entry)))
            return fail("failure.archiveDamaged", failure::archive);
    } else {
        std::array<char, 64 << 10> part;
        for (;;) {
            auto length = archive_read_data(reader, part.data(), part.size());
            if (length < 0) return reader_error(reader);
            if (length == 0) break;
            TRY(add({part.data(), std::size_t(length)}));
        }
    }
    file.close();
    return file ? Result<>() : file_error();
}

Result<> unpack_entries(archive* reader, std::streambuf& source, const fs::path& folder,
                        const ArchiveLimits& limits) {
    auto room = limits.size;
    std::error_code error;
    for (std::size_t count = 0;; ++count) {
        archive_entry* entry = nullptr;
        int outcome = archive_read_next_header(reader, &entry);
        if (outcome == ARCHIVE_EOF) return {};
        if (outcome < ARCHIVE_WARN) return reader_error(reader);
        if (count == limits.entries) return fail("failure.archiveMany", failure::archive);
        // Skipped entries also count towards the limits for number and size: to reach the next entry, the
        // library may have to decompress them.
        auto size = archive_entry_size_is_set(entry) ? archive_entry_size(entry) : 0;
        if (size < 0 || std::uint64_t(size) > room) return too_large();

        const char* raw_name = archive_entry_pathname(entry);
        auto name = readable_name(raw_name ? raw_name : "");
        auto place = place_of(name, limits);
        bool is_folder =
            archive_entry_filetype(entry) == AE_IFDIR || name.ends_with('/') || name.ends_with('\\');
        bool is_file = archive_entry_filetype(entry) == AE_IFREG && !archive_entry_hardlink(entry) &&
                       !archive_entry_symlink(entry);
        if (is_for_macs(place)) {
            room -= std::uint64_t(size);
            continue;
        }
        if (!place || !(is_folder || is_file)) {
            if (limits.program && !is_top(name)) return fail("failure.updateForbidden", {{"name", name}});
            if (limits.complete && !place && !is_top(name))
                return fail("failure.archivePath", {{"name", name}}, failure::archive);
            room -= std::uint64_t(size);
            continue;
        }
        auto target = folder / *place;
        TRY(make_folder(is_folder ? target : target.parent_path()));
        if (is_folder) {
            // A folder's entry may contain data. The data is skipped, but counts towards the size limit.
            room -= std::uint64_t(size);
            continue;
        }
        TRY(write_entry(reader, entry, source, target, room));
        if (limits.program && archive_entry_perm(entry) & 0100)
            fs::permissions(target, fs::perms::owner_exec, fs::perm_options::add, error);
    }
}

Result<> unpack(const std::function<int(archive*)>& open, std::streambuf& source, const fs::path& folder,
                const ArchiveLimits& limits) {
    Utf8Locale locale;
    Reader reader(archive_read_new(), archive_read_free);
    archive_read_support_format_zip_seekable(reader.get());
    if (!limits.only_zip) {
        archive_read_support_format_tar(reader.get());
        archive_read_support_filter_gzip(reader.get());
        archive_read_support_filter_bzip2(reader.get());
        archive_read_support_filter_zstd(reader.get());
    }
    // Accept xz only for programs, because unpacking it may need a gigabyte of memory.
    if (limits.program) archive_read_support_filter_xz(reader.get());
    if (open(reader.get()) != ARCHIVE_OK) return reader_error(reader.get());

    std::error_code error;
    if (::mkdir(folder.c_str(), 0700) != 0) return file_error();
    auto result = unpack_entries(reader.get(), source, folder, limits);
    if (!result) fs::remove_all(folder, error);
    return result;
}

}  // namespace

Result<> unpack_archive(const fs::path& archive, const fs::path& folder, const ArchiveLimits& limits) {
    std::error_code ignored;
    if (!fs::is_regular_file(archive, ignored))
        // Refuse everything that is not a regular file. For example, reading a pipe might never end.
        return fail("failure.archiveDamaged", failure::archive);
    constexpr std::size_t block = 64 << 10;
    std::filebuf file;
    file.open(archive, std::ios::in | std::ios::binary);
    return unpack([&](auto* reader) { return archive_read_open_filename(reader, archive.c_str(), block); },
                  file, folder, limits);
}

Result<> unpack_archive_bytes(std::string_view archive, const fs::path& folder, const ArchiveLimits& limits) {
    std::ispanstream bytes(archive);
    return unpack(
        [&](auto* reader) { return archive_read_open_memory(reader, archive.data(), archive.size()); },
        *bytes.rdbuf(), folder, limits);
}

}  // namespace kq
