#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/files.h"
#include "runtime/tcp.h"
#include "server/world.h"

namespace kq {

class TestServer;

// The files of the channels, in a folder with one folder for each channel, and the TCP connections that
// transfer them. A client asks for a transfer and gets a ticket with a key. It connects, sends the key, and
// then the file travels in one direction.
struct FileStore {
    // Where the file "/folder/name" of a channel is on the disk; none for a path that leads out of the
    // channel's folder. Channel 0 holds icons and avatars.
    std::optional<fs::path> place(ChannelId channel, std::string_view path);
    void put(ChannelId channel, std::string_view path, std::string_view bytes);
    std::optional<std::string> read(ChannelId channel,
                                    std::string_view path);  // none = there is no such file

    // Limits for tests. A full quota refuses the upload before it starts, a full disk breaks it off.
    static constexpr std::uint64_t endless = 1ULL << 62;
    std::uint64_t quota = endless;       // space for all files of the server, in bytes
    std::uint64_t disk_space = endless;  // the largest upload that fits on the disk
    std::uint64_t cut_after = endless;   // connections break off after so many bytes
    bool tells_sizes = true;             // whether tickets of downloads name the file's size
    bool tells_outcomes = true;          // whether clients hear how a transfer ended
    PropertyMap false_place;             // a wrong "ip" and "port" for tickets, to test clients
    bool seals = true;                   // whether files are encrypted for clients that ask for it
    // For tests: false values in the lists of files, by file name.
    std::map<std::string, PropertyMap> said;

    struct Ticket {
        fs::path file;
        std::optional<std::uint64_t> upload_size;  // none = a download
        ClientId client = 0;
        std::string number;  // the client's number for the transfer
        std::string seal;    // the key that encrypts the pieces; empty = not encrypted
    };
    std::map<std::string, Ticket> tickets;  // by the key that the client sends
    std::string issue(Ticket ticket);       // gives the ticket's key

    std::optional<TcpListener> listener;  // none = this server transfers no files

    FileStore() = default;
    FileStore(const FileStore&) = delete;
    ~FileStore();

    void keep_in(fs::path folder);  // without this call the files are deleted with the server
    const fs::path& root();

  private:
    fs::path folder;
    bool temporary = false;
};

// Serves one connection: one upload or download.
Task<> serve_file(TestServer& server, TcpStream stream);

}  // namespace kq
