#include "features/profiles/old_version.h"

#include <leveldb/db.h>

#include <QString>
#include <algorithm>
#include <cstdlib>

#include "base/user_folders.h"

namespace kq {
namespace {

// Decodes a text from the local storage of the old pages. The first byte is the encoding: 0 for UTF-16, 1 for
// Latin-1. The characters follow.
std::string stored_text(std::string_view bytes) {
    if (bytes.empty()) return "";
    std::string_view characters = bytes.substr(1);
    if (bytes[0] == 1)
        return QString::fromLatin1(characters.data(), qsizetype(characters.size())).toStdString();
    std::u16string text;
    for (std::size_t i = 0; i + 1 < characters.size(); i += 2)
        text += char16_t(std::uint8_t(characters[i]) | std::uint8_t(characters[i + 1]) << 8);
    return QString::fromStdU16String(text).toStdString();
}

// A temporary copy of the database folder, because opening a database writes to it.
struct Copy {
    explicit Copy(const fs::path& folder) {
        auto pattern = (fs::temp_directory_path() / "talvori-kq-XXXXXX").string();
        if (!::mkdtemp(pattern.data())) return;
        path = pattern;
        std::error_code ignored;
        for (auto& file : fs::directory_iterator(folder, ignored)) {
            auto name = file.path().filename();
            if (file.is_regular_file(ignored) && name != "LOCK" && name != "LOG" && name != "LOG.old")
                fs::copy_file(file.path(), path / name, ignored);
        }
    }
    ~Copy() {
        std::error_code ignored;
        if (!path.empty()) fs::remove_all(path, ignored);
    }
    fs::path path;
};

}  // namespace

fs::path old_settings_dir() {
    return config_folder() / "Talvori 2" / "settings";
}

fs::path old_web_storage() {
    return old_settings_dir().parent_path() / "Local Storage" / "leveldb";
}

Result<std::vector<std::optional<std::string>>> read_web_storage(const fs::path& folder,
                                                                 const std::vector<std::string>& keys) {
    std::error_code ignored;
    if (!fs::is_directory(folder, ignored))
        return fail("Keine Daten von Talvori 2 gefunden (" + folder.string() + ")");

    Copy copy(folder);
    leveldb::DB* opened = nullptr;
    auto status = leveldb::DB::Open({}, copy.path.string(), &opened);
    std::unique_ptr<leveldb::DB> storage(opened);
    std::vector<std::optional<std::string>> values(keys.size());
    if (storage) {
        std::unique_ptr<leveldb::Iterator> entry(storage->NewIterator({}));
        // A key in this database consists of "_", the page's origin, a zero byte, and the key that the page
        // has chosen.
        for (entry->Seek("_"); entry->Valid() && entry->key().starts_with("_"); entry->Next()) {
            std::string_view name(entry->key().data(), entry->key().size());
            auto origin_end = name.find('\0');
            if (origin_end == name.npos) continue;
            auto wanted = std::ranges::find(keys, stored_text(name.substr(origin_end + 1)));
            if (wanted == keys.end()) continue;
            values[std::size_t(wanted - keys.begin())] =
                stored_text({entry->value().data(), entry->value().size()});
        }
        status = entry->status();
    }
    if (!status.ok()) return fail("Daten von Talvori 2 nicht lesbar: " + status.ToString());
    return values;
}

}  // namespace kq
