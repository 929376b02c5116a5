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

// Each file has its own TCP connection, separate from the voice. The server first grants the transfer with a
// ticket. The file is sent on its own thread, which reports the progress to the runtime thread. After an
// error of the kind `failure::transfer` a retry may succeed. It starts from the beginning, because transfers
// cannot be resumed.

namespace failure {
// error kind: a file with this name exists, and the user has not agreed to replace it
constexpr std::string_view file_exists = "file-exists";
// error kind: the server has just refused another upload into the same folder, so this one was not tried. The
// user has already been told.
constexpr std::string_view refused_with_others = "refused-with-others";
}  // namespace failure

struct RemoteFile {
    std::int64_t channel = 0;  // the channel's id; icons and avatars are in channel 0
    std::string password;      // the channel's password, as the user has entered it
    std::string path;          // "/docs/song.ogg"
};

// Callbacks for the progress of a transfer. `started` gets the size of the file once the server has granted
// the transfer. `moved` gets the number of bytes so far: at most every 100 ms, but always after the first and
// the last piece.
struct TransferObserver {
    // Called when an upload from the disk has to wait in the queue.
    std::function<void(std::uint64_t size)> waits = [](auto) {};
    std::function<void(std::uint64_t size)> started = [](auto) {};
    std::function<void(std::uint64_t bytes)> moved = [](auto) {};
    // Called about every 100 ms, also while no bytes move. false = stop the transfer, and delete what has
    // arrived of the file.
    std::function<bool()> is_wanted = [] { return true; };
};

// Whether an existing file with the same name is replaced or kept. Such a file may also appear while the
// transfer waits for its turn in the queue.
enum class Existing { replaced, kept };

// Whether an upload waits in the queue of the user's files, or starts at once.
enum class Start { at_once, in_turn };

// For small files. If the server announces more than `limit` bytes, this fails before anything is fetched.
Task<std::string> download_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::size_t limit);
Task<> upload_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::string bytes,
                    TransferObserver observer = {}, Existing existing = Existing::replaced,
                    Start start = Start::at_once);

// For files of any size, from disk to disk, one after the other with a few at the same time. An existing
// local file is replaced once the new one is complete. The server may announce a wrong size, so files above
// the limit are refused, and so are files that would fill the disk.
Task<> download_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path destination,
                     TransferObserver observer = {}, std::uint64_t limit = UINT64_MAX,
                     Existing existing = Existing::replaced);
Task<> upload_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path source, TransferObserver observer = {},
                   Existing existing = Existing::replaced);

// The entries of a folder as the server lists them, with "name", "size", "datetime" and "type". An empty
// folder has none.
struct FileList {
    std::vector<PropertyMap> rows;
    // false = entries may be missing, because the server was too slow or the list too long
    bool is_whole = true;
};
Task<FileList> list_files(std::shared_ptr<Tab> tab, RemoteFile folder, seconds patience = seconds(12));
// Deletes a file or a folder.
Task<> delete_file(std::shared_ptr<Tab> tab, RemoteFile file);

// Call this when the program ends, after all tabs are closed. The transfers then stop by themselves and
// delete unfinished files. This waits for them, but not for long.
Task<> end_transfers(Runtime& runtime);

// Subscribes to the servers' messages about files. Call this once for each `TabRegistry`.
void follow_transfers(TabRegistry& tabs);

}  // namespace kq
