#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/files.h"
#include "runtime/tcp.h"
#include "server/world.h"

namespace kq {

class TestServer;

// The files of the channels, in a folder with one folder for each channel, and the connections over which
// they travel: whoever connects first sends the key that his ticket gave him, then the file goes one way or
// the other.
struct FileStore {
    // "/folder/name" in a channel; channel 0 holds icons and avatars. Where that is on the disk; none for a
    // path that leads elsewhere.
    std::optional<fs::path> place(ChannelId channel, std::string_view path);
    void put(ChannelId channel, std::string_view path, std::string_view bytes);
    std::optional<std::string> read(ChannelId channel,
                                    std::string_view path);  // none = there is no such file

    // On demand. The quota is told at once, a full disk while the file comes.
    static constexpr std::uint64_t endless = 1ULL << 62;
    std::uint64_t quota = endless;       // of the whole server, in bytes
    std::uint64_t disk_space = endless;  // what still fits
    std::uint64_t cut_after = endless;   // connections break off after so many bytes
    bool tells_sizes = true;             // in the tickets of downloads
    bool tells_outcomes = true;          // of transfers
    PropertyMap false_place;             // "ip" and "port" that tickets name, wherever the files are
    bool seals = true;                   // the files of clients who ask for it
    // What lists say of the files with these names, whatever is true.
    std::map<std::string, PropertyMap> said;

    struct Ticket {
        fs::path file;
        std::optional<std::uint64_t> upload_size;  // none = a download
        ClientId client = 0;
        std::string number;  // the client's own of the transfer
        std::string seal;    // the key of its pieces; empty = it travels as it is
    };
    std::map<std::string, Ticket> tickets;  // by key
    std::string issue(Ticket ticket);       // the ticket's key

    std::optional<TcpListener> listener;  // none: this server moves no files

    FileStore() = default;
    FileStore(const FileStore&) = delete;
    ~FileStore();

    void keep_in(fs::path folder);  // else they are gone with the server
    const fs::path& root();

  private:
    fs::path folder;
    bool temporary = false;
};

// One connection for a file.
Task<> serve_file(TestServer& server, TcpStream stream);

}  // namespace kq
