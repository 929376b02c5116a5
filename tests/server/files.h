#pragma once

#include <map>
#include <optional>
#include <string>
#include <utility>

#include "runtime/tcp.h"
#include "server/world.h"

namespace kq {

struct StoredFile {
    std::string bytes;
    bool is_directory = false;
    std::int64_t time = 0;  // seconds since 1970
};

// The files of the channels, and the connections over which they travel: whoever connects first sends the key
// that his ticket gave him, then the file goes one way or the other.
struct FileStore {
    using Place = std::pair<ChannelId, std::string>;  // "/folder/name"; channel 0 holds icons and avatars
    std::map<Place, StoredFile> files;

    struct Ticket {
        Place place;
        std::optional<std::size_t> upload_size;  // none = a download
        std::int64_t time = 0;
    };
    std::map<std::string, Ticket> tickets;  // by key
    std::optional<TcpListener> listener;    // none: this server moves no files

    std::string issue(Ticket ticket);  // the ticket's key
    Task<> serve(Runtime& runtime, TcpStream stream);
};

// One way to write the place of a file, whatever slashes the parts have.
std::string file_path(std::string_view folder, std::string_view name = "");

}  // namespace kq
