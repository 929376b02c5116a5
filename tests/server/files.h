#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/files.h"
#include "runtime/tcp.h"
#include "server/world.h"

namespace kq {

class TestServer;

// Stores the files of the channels, with a folder for each channel, and transfers them over TCP. A client
// first requests a transfer and gets a ticket with a key. Then it connects and sends the key. After that, the
// file is sent in one direction.
struct FileStore {
    // Returns where the file "/folder/name" of a channel is on the disk, or nullopt if the path leads out of
    // the channel's folder. Channel 0 contains icons and avatars.
    std::optional<fs::path> place(ChannelId channel, std::string_view path);
    void put(ChannelId channel, std::string_view path, std::string_view bytes);
    std::optional<std::string> read(ChannelId channel,
                                    std::string_view path);  // returns nullopt if there is no such file

    // Limits for tests. If the quota is reached, the server refuses an upload before it starts. If the disk
    // is full, the upload fails in the middle.
    static constexpr std::uint64_t endless = 1ULL << 62;
    std::uint64_t quota = endless;       // bytes for all files of the server
    std::uint64_t disk_space = endless;  // the largest upload that fits on the disk
    std::uint64_t cut_after = endless;   // connections fail after this many bytes
    bool tells_sizes = true;             // whether tickets contain the size of a download
    bool tells_outcomes = true;          // whether clients are told the result of a transfer
    PropertyMap false_place;             // for tests: tickets contain this wrong "ip" and "port"
    bool seals = true;                   // whether files are encrypted if a client wants it
    // For tests: wrong properties that the server shows in lists of files. The key is the name of the file.
    std::map<std::string, PropertyMap> said;

    struct Ticket {
        fs::path file;
        std::optional<std::uint64_t> upload_size;  // nullopt = a download
        ClientId client = 0;
        std::string number;  // the client's id for this transfer
        std::string seal;    // the key for encryption; empty = none
        bool overwrites = true;
    };
    std::map<std::string, Ticket> tickets;  // tickets by their key
    std::string issue(Ticket ticket);       // returns the ticket's key

    std::optional<TcpListener> listener;  // nullopt = no file transfers

    FileStore() = default;
    FileStore(const FileStore&) = delete;
    ~FileStore();

    // Stores the files in this folder. Without this call they are in a temporary folder, which is deleted
    // together with the server.
    void keep_in(fs::path folder);
    const fs::path& root();

  private:
    fs::path folder;
    bool temporary = false;
};

// Handles one TCP connection, which transfers one file.
Task<> serve_file(TestServer& server, TcpStream stream);

}  // namespace kq
