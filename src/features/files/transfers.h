#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/files.h"
#include "features/files/transfer_connection.h"
#include "session/registry.h"

namespace kq {

// Files travel beside the voice, over connections of their own: the server grants each with a ticket. The
// runtime thread only hears how it goes. What failed with the kind failure::transfer may succeed another
// time, but begins anew: neither an upload nor a download goes on where it has broken off.

namespace failure {
constexpr std::string_view file_exists = "file-exists";  // and nobody has agreed to replace it
}

struct RemoteFile {
    std::int64_t channel = 0;  // 0 holds icons and avatars
    std::string password;      // of the channel, as the user has entered it
    std::string path;          // "/docs/song.ogg"
};

// Tells at the ticket how large the file is, and then how many bytes have passed: at most every tenth of a
// second, but always after the first piece and the last.
struct TransferObserver {
    // An upload from the disk stands in the queue.
    std::function<void(std::uint64_t size)> waits = [](auto) {};
    std::function<void(std::uint64_t size)> started = [](auto) {};
    std::function<void(std::uint64_t bytes)> moved = [](auto) {};
    // Asked as often, also while nothing moves. Whatever has arrived of a file that nobody wants goes away.
    std::function<bool()> is_wanted = [] { return true; };
};

// A transfer may wait for its turn, and somebody else may have taken its place until then.
enum class Existing { replaced, kept };

// For small files. A ticket above the limit is refused before anything is fetched.
Task<std::string> download_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::size_t limit);
Task<> upload_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::string bytes,
                    TransferObserver observer = {}, Existing existing = Existing::replaced);

// From disk to disk, of any size. A local file that is there already is replaced once the new one is whole.
// The server says how large a file is, and may lie: one above the limit is refused, and so is one that would
// leave no room on the disk for anything else.
Task<> download_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path destination,
                     TransferObserver observer = {}, std::uint64_t limit = UINT64_MAX,
                     Existing existing = Existing::replaced);
Task<> upload_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path source, TransferObserver observer = {},
                   Existing existing = Existing::replaced);

// What lies in a folder, as the server tells it: "name", "size", "datetime", "type". Nothing for an empty
// one.
struct FileList {
    std::vector<PropertyMap> rows;
    bool is_whole = true;  // false = there may be more: the server was too slow, or the list too long
};
Task<FileList> list_files(std::shared_ptr<Tab> tab, RemoteFile folder, seconds patience = seconds(12));
// Also a folder.
Task<> delete_file(std::shared_ptr<Tab> tab, RemoteFile file);

// For the end of the program, once all tabs are closed: transfers notice it, and take away what they have
// begun.
Task<> end_transfers(Runtime& runtime);

// Hears what servers say about files; once for each registry.
void follow_transfers(TabRegistry& tabs);

}  // namespace kq
