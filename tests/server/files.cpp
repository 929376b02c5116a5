/*
 * Stores the files of the channels in folders on disk and lets clients list, change and transfer
 * them. A transfer has two stages: `start_transfer` checks the request and issues a ticket under a
 * random key, and the client then opens a TCP connection and sends that key first. `serve_file`
 * trades the key for the ticket and runs `take_file` or `give_file` on a thread, then reports the
 * outcome. Commands find their place on disk through `FileStore::place`, which gives each channel
 * its own folder; channel 0 holds icons and avatars. Some fields of the store, such as `cut_after`
 * and `disk_space`, make transfers fail on purpose.
 */
#include "server/files.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/new_file.h"
#include "base/text.h"
#include "protocol/sealed_pieces.h"
#include "runtime/blocking_tcp.h"
#include "server/commands.h"
#include "server/rights.h"

namespace kq {
namespace {

// `issue` makes keys with this size, and `serve_file` reads this many characters before it looks
// for a ticket, so both must use the same value.
constexpr std::size_t key_size = 32;
// 131072 bytes, the most that one step of an unsealed transfer reads.
constexpr std::size_t piece_size = 128 << 10;

const Refusal no_file{2051, "file not found"};
const Refusal no_transfers{2054, "no file transfers on this server"};
const Refusal file_exists{2050, "file already exists"};
const Refusal invalid_path{2052, "invalid file path"};
const Refusal quota_reached{2056, "file transfer quota reached"};

// The results of a file transfer. The server reports them to the client.
const Refusal complete{2065, "file transfer complete"};
const Refusal disk_full{2057, "no space left on the server's disk"};
const Refusal cut_off{2058, "file transfer canceled"};

// Normalizes the slashes of a path: "a//b/" becomes "/a/b".
std::string usual_path(std::string_view text) {
    // Each step brings its own slash in front, so a text that is empty or holds only slashes
    // becomes an empty path.
    std::string path;
    for (auto step : split(text, '/'))
        if (!step.empty()) path += "/" + std::string(step);
    return path;
}

// The file name of a person's avatar.
std::string avatar_of(const std::string& unique_id) {
    std::string name = "/avatar_";
    // Each byte becomes two letters from "a" to "p", one for each half: 0x4f gives "ep". The byte
    // must be unsigned, or the shift could give a negative number. An ID that is not valid base64
    // is used as it is.
    for (unsigned char byte : from_base64(unique_id).value_or(unique_id))
        name.append({char('a' + (byte >> 4)), char('a' + (byte & 15))});
    return name;
}

// To use a channel's files, a client must be allowed to enter the channel and have enough power. Everybody
// may read icons and avatars, but clients may only change their own avatar.
Refusal admit_to_files(const CommandCall& call, std::string_view power) {
    auto id = number_of(call.params, "cid");
    if (!id) {
        auto file = usual_path(text_of(call.params, "path") + "/" + text_of(call.params, "name"));
        bool looks = power == "i_ft_file_browse_power" || power == "i_ft_file_download_power";
        // Only the short names count as the client's own avatar, because `place_in` turns them
        // into the name that belongs to the sender. A change to any other file in channel 0 needs
        // the permission for icons.
        return looks || file == "/avatar" || file == "/avatar_" ? ok : may(call, "b_icon_manage");
    }
    auto channel = call.server.world.channels.find(id);
    if (channel == call.server.world.channels.end()) return no_channel;
    auto& properties = channel->second.properties;
    if (text_of(properties, "channel_flag_password") == "1" &&
        text_of(properties, "channel_password") != text_of(call.params, "cpw"))
        return {781, "invalid channel password"};
    return may_in(call, power, id);
}

// `name` is the parameter that holds the file's name, which differs between commands. The result
// is empty if `FileStore::place` refuses the path.
std::optional<fs::path> place_in(CommandCall& call, const char* name = "name") {
    auto cid = number_of(call.params, "cid");
    auto path = usual_path(text_of(call.params, "path") + "/" + text_of(call.params, name));
    // Clients use the short names "/avatar" and "/avatar_" for their own avatar.
    if (!cid && (path == "/avatar" || path == "/avatar_"))
        path = avatar_of(call.server.author(call.client)["uid"]);
    return call.server.files.place(cid, path);
}

// The file clock may count from another epoch than the system clock, so the time is converted
// before it is cut down to whole seconds.
std::int64_t changed_at(const fs::directory_entry& file) {
    std::error_code gone;
    auto time = std::chrono::file_clock::to_sys(file.last_write_time(gone));
    return std::chrono::floor<seconds>(time.time_since_epoch()).count();
}

Refusal file_list(CommandCall& call) {
    if (auto refusal = admit_to_files(call, "i_ft_file_browse_power"); refusal.id) return refusal;
    auto cid = number_of(call.params, "cid");
    auto path = usual_path(text_of(call.params, "path"));
    // Clients ask for icons in the folder "/icons", but the server stores them in the top folder.
    bool icons = !cid && path == "/icons";
    // `place` creates the channel's folder if needed, so a channel without files gives an empty
    // listing. A subfolder that does not exist sets `error`, the loop does not run, and the client
    // gets an empty result as well.
    auto folder = call.server.files.place(cid, icons ? "" : path);
    if (!folder) return invalid_path;
    std::vector<PropertyMap> rows;
    std::error_code error;
    for (auto& file : fs::directory_iterator(*folder, error)) {
        auto name = file.path().filename().string();
        // Files that end in ".part" are uploads that `take_file` is still writing. In the icon
        // listing, avatars and other files of the top folder are left out.
        if (name.ends_with(".part") || (icons && !name.starts_with("icon_"))) continue;
        bool is_directory = file.is_directory(error);
        rows.push_back({{"cid", std::to_string(cid)},
                        {"path", text_of(call.params, "path")},
                        {"name", name},
                        {"size", std::to_string(is_directory ? 0 : file.file_size(error))},
                        {"datetime", std::to_string(changed_at(file))},
                        {"type", is_directory ? "0" : "1"}});
        // Entries in `said` replace or extend what the disk says about a file. They are found by
        // the file name alone, whatever the channel or folder.
        if (auto said = call.server.files.said.find(name); said != call.server.files.said.end())
            for (auto& [key, value] : said->second) rows.back()[key] = value;
    }
    if (rows.empty()) return no_result;
    std::ranges::sort(rows, {}, [](auto& row) { return text_of(row, "name"); });
    call.server.answer(call.client, "notifyfilelist", rows);
    // The client learns from this that the listing is complete. After a refusal or an empty result
    // it is not sent.
    call.server.tell(call.client,
                     build_command_text("notifyfilelistfinished", {{"cid", std::to_string(cid)},
                                                                   {"path", text_of(call.params, "path")}}));
    return ok;
}

Refusal create_directory(CommandCall& call) {
    if (auto refusal = admit_to_files(call, "i_ft_directory_create_power"); refusal.id) return refusal;
    auto folder = place_in(call, "dirname");
    std::error_code error;
    if (!folder) return invalid_path;
    if (fs::exists(*folder, error)) return file_exists;
    // Creates missing parent folders too. It returns false if it created nothing, and since the
    // folder did not exist a moment ago, that counts as a failure.
    return fs::create_directories(*folder, error) ? ok : invalid_path;
}

Refusal delete_file(CommandCall& call) {
    if (auto refusal = admit_to_files(call, "i_ft_file_delete_power"); refusal.id) return refusal;
    auto file = place_in(call);
    std::error_code error;
    if (!file) return invalid_path;
    // Deletes a folder with all its contents. The result is the number of deleted entries, so 0
    // means that there was nothing at this place.
    return fs::remove_all(*file, error) ? ok : no_file;
}

Refusal rename_file(CommandCall& call) {
    if (auto refusal = admit_to_files(call, "i_ft_file_rename_power"); refusal.id) return refusal;
    // Both names are relative to the same "cid" and "path".
    auto from = place_in(call, "oldname"), to = place_in(call, "newname");
    std::error_code error;
    if (!from || !to) return invalid_path;
    if (!fs::exists(*from, error)) return no_file;
    // This test is needed because `fs::rename` would silently replace an existing file.
    if (fs::exists(*to, error)) return file_exists;
    fs::rename(*from, *to, error);
    return error ? invalid_path : ok;
}

// Unlike `file_list`, this skips no names, so unfinished ".part" files below the folder count too.
std::uint64_t bytes_in(const fs::path& folder) {
    std::uint64_t sum = 0;
    std::error_code error;
    for (auto& file : fs::recursive_directory_iterator(folder, error))
        if (file.is_regular_file(error)) sum += file.file_size(error);
    return sum;
}

// `upload_size` is empty for a download. Tests of it ask whether it is there, not whether it is 0,
// so an upload of an empty file is still an upload.
Refusal start_transfer(CommandCall& call, std::optional<std::uint64_t> upload_size) {
    auto power = upload_size ? "i_ft_file_upload_power" : "i_ft_file_download_power";
    if (auto refusal = admit_to_files(call, power); refusal.id) return refusal;
    auto& store = call.server.files;
    if (!store.listener) return no_transfers;
    auto file = place_in(call);
    std::error_code error;
    if (!file) return invalid_path;
    auto size = fs::file_size(*file, error);
    // An upload needs an existing parent folder, and a download a file whose size can be read. The
    // error of `file_size` is ignored for uploads, as a new file does not exist yet.
    if (upload_size ? !fs::is_directory(file->parent_path()) : bool(error)) return no_file;
    const bool overwrites = text_of(call.params, "overwrite") != "0";
    if (upload_size && !overwrites && fs::exists(*file)) return file_exists;
    // An upload may fill the quota exactly: with 900 bytes stored and a quota of 1000, 100 more
    // pass and 101 do not.
    if (upload_size && store.quota != FileStore::endless &&
        bytes_in(store.root()) + *upload_size > store.quota)
        return quota_reached;
    // The test uses the name after `place_in` has replaced "/avatar", so it also covers the short
    // names. A negative permission value becomes a huge number in the conversion and so sets no
    // limit.
    if (upload_size && !number_of(call.params, "cid") && file->filename().string().starts_with("avatar_") &&
        *upload_size > std::uint64_t(permission_of(call.server, call.client, "i_client_max_avatar_filesize")))
        return missing(call.server, "i_client_max_avatar_filesize");
    auto number = text_of(call.params, "clientftfid");
    // A transfer is sealed only if the store offers it and the client asks for it. An empty seal
    // means plain bytes, also later in `take_file` and `give_file`.
    auto seal = store.seals && text_of(call.params, "seal") == "1" ? SealedPieces::new_key() : "";
    PropertyMap ticket{{"clientftfid", number},
                       {"serverftfid", "1"},
                       {"ftkey", store.issue({*file, upload_size, call.client, number, seal, overwrites})},
                       {"port", std::to_string(store.listener->port())},
                       {"proto", "1"}};
    if (!seal.empty()) ticket.emplace("seal", base64(seal));
    // This must follow the real values, because it overwrites them. The `emplace` calls below
    // leave a key alone that is already present, so `false_place` also wins over "seekpos" and
    // "size".
    for (auto& [key, value] : store.false_place) ticket[key] = value;
    if (upload_size)
        ticket.emplace("seekpos", "0");
    else if (store.tells_sizes)
        ticket.emplace("size", std::to_string(size));
    call.server.answer(call.client, upload_size ? "notifystartupload" : "notifystartdownload", {ticket});
    return ok;
}

// Each transfer runs in its own thread. It gets copies of all data that it needs, so threads share no state.

struct Limits {
    // Both count bytes of the file's content. `give_file` uses only `cut_after`.
    std::uint64_t disk_space, cut_after;
};

Refusal take_file(BlockingTcp& stream, const FileStore::Ticket& ticket, Limits limits) {
    // The bytes go into a file with a temporary name first. Only `finish` completes it, and the
    // early returns below skip that step.
    auto file = NewFile::create(ticket.file, "." + random_hex(8) + ".part");
    if (!file) return disk_full;
    const auto size = *ticket.upload_size;
    const auto& seal = ticket.seal;
    auto finish = [&] {
        // `start_transfer` has tested this already, but another file may have taken the name while
        // the upload was running.
        if (!ticket.overwrites && file->replaces()) return file_exists;
        return file->finish(false) ? complete : disk_full;
    };
    std::vector<char> piece(piece_size);
    if (!seal.empty()) {
        SealedPieces sealed(seal, SealedPieces::End::reads);
        // Fills the whole span, however few bytes a single read brings. If the connection ends
        // before that, the piece is incomplete and counts as an error.
        auto fill = [&](std::span<char> rest) -> Result<> {
            while (!rest.empty()) {
                auto got = TRY(stream.read(rest));
                if (!got) return fail("the end");
                rest = rest.subspan(got);
            }
            return {};
        };
        std::uint64_t taken = 0;
        while (!sealed.has_ended()) {
            auto bytes = sealed.read(fill);
            // A client that sends more than it announced is cut off, and the piece that exceeds
            // the limit is not written.
            if (!bytes || (taken += bytes->size()) > std::min(size, limits.cut_after)) return cut_off;
            if (taken > limits.disk_space || !file->write(*bytes)) return disk_full;
        }
        // The sealed stream marks its own end, so it can end properly and still be too short: 80
        // bytes of an announced 100 count as cut off.
        return taken < size ? cut_off : finish();
    }
    // Asks for no more than what is left: 300000 bytes need at least three reads, of 131072,
    // 131072 and 37856. With a size of 0 the loop does not run, and `finish` creates an empty
    // file.
    for (std::uint64_t taken = 0; taken < size;) {
        auto got = stream.read(std::span(piece).first(std::min<std::uint64_t>(size - taken, piece.size())));
        if (!got || !*got || (taken += *got) > limits.cut_after) return cut_off;
        if (taken > limits.disk_space || !file->write({piece.data(), *got})) return disk_full;
    }
    return finish();
}

Refusal give_file(BlockingTcp& stream, const fs::path& place, const std::string& seal, Limits limits) {
    int file = ::open(place.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) return no_file;
    // One read becomes one sealed piece, so the buffer must not be larger than what a piece can
    // hold.
    std::vector<char> piece(seal.empty() ? piece_size : SealedPieces::most_in_one);
    std::optional<SealedPieces> sealed;
    if (!seal.empty()) sealed.emplace(seal, SealedPieces::End::writes);
    auto outcome = complete;
    // A failed write changes `outcome` and so ends the loop, which way the file is still closed
    // below.
    for (std::uint64_t given = 0; outcome.id == complete.id;) {
        auto got =
            ::read(file, piece.data(), std::min<std::uint64_t>(limits.cut_after - given, piece.size()));
        if (got <= 0) {
            // An empty last piece marks the end of a sealed stream. It is left out when
            // `cut_after` has stopped the transfer, so the receiver does not see a proper end.
            if (sealed && given < limits.cut_after && !stream.write(sealed->seal("", true)))
                outcome = cut_off;
            break;
        }
        given += std::uint64_t(got);
        std::string_view bytes(piece.data(), std::size_t(got));
        std::string packed;
        // `bytes` is only a view, so `packed` must keep the sealed text alive until it is written.
        if (sealed) bytes = packed = sealed->seal(bytes, false);
        if (!stream.write(bytes)) outcome = cut_off;
    }
    ::close(file);
    return outcome;
}

}  // namespace

const Actions file_commands = {
    {"ftcreatedir", create_directory},
    {"ftdeletefile", delete_file},
    {"ftgetfilelist", file_list},
    {"ftinitdownload", [](CommandCall& call) { return start_transfer(call, {}); }},
    {"ftinitupload", [](CommandCall& call) { return start_transfer(call, number_of(call.params, "size")); }},
    {"ftrenamefile", rename_file},
};

const fs::path& FileStore::root() {
    // The folder is created on first use. `mkdtemp` replaces the X's inside `name`, which is why
    // it needs a text that it can change.
    if (folder.empty()) {
        auto name = (fs::temp_directory_path() / "kq-server-XXXXXX").string();
        folder = ::mkdtemp(name.data());
        temporary = true;
    }
    return folder;
}

// Creates the channel's folder but not the folders below it; `put` and `create_directory` do that.
// The result is empty for a path with a "." or ".." step or a zero byte.
std::optional<fs::path> FileStore::place(ChannelId channel, std::string_view path) {
    auto found = root() / std::to_string(channel);
    std::error_code error;
    fs::create_directories(found, error);
    for (auto step : split(path, '/')) {
        if (step == "." || step == ".." || step.contains('\0')) return {};
        if (!step.empty()) found /= step;
    }
    return found;
}

// The path must be one that `place` accepts, because the result is used without a test.
void FileStore::put(ChannelId channel, std::string_view path, std::string_view bytes) {
    auto file = *place(channel, path);
    fs::create_directories(file.parent_path());
    write_file(file, bytes).value();
}

// A refused path and a file that cannot be read both give an empty result.
std::optional<std::string> FileStore::read(ChannelId channel, std::string_view path) {
    auto file = place(channel, path);
    auto bytes = file ? read_file(*file, endless) : fail("");
    return bytes ? std::optional(std::move(*bytes)) : std::nullopt;
}

// Call this before anything uses `root`. Then `root` finds a folder that is set and creates none,
// `temporary` stays false, and the destructor leaves the folder on disk.
void FileStore::keep_in(fs::path place) {
    folder = std::move(place);
}

FileStore::~FileStore() {
    std::error_code error;
    if (temporary) fs::remove_all(folder, error);
}

// The ticket stays in `tickets` until `serve_file` takes it out.
std::string FileStore::issue(Ticket ticket) {
    auto key = random_hex(key_size);
    tickets[key] = std::move(ticket);
    return key;
}

Task<> serve_file(TestServer& server, TcpStream stream) {
    Runtime& runtime = server.runtime;
    std::string key;
    while (key.size() < key_size) {
        // The key may arrive in parts, and each read gets a new deadline. It asks only for the
        // missing characters, because in an upload the file's bytes follow directly after the key.
        auto more =
            CO_TRY(co_await stream.read(key_size - key.size(), runtime.now() + BlockingTcp::usual_timeout));
        if (more.empty()) co_return fail("file transfer ended early");
        key += more;
    }
    // Taking the ticket out makes the key work only once. `found` now owns the ticket, so the
    // references to it stay valid while the thread runs, whatever happens to `tickets`.
    auto found = server.files.tickets.extract(key);
    if (found.empty()) co_return fail("file transfer without a ticket");
    auto& ticket = found.mapped();
    BlockingTcp carrier(std::move(stream).release());
    Limits limits{server.files.disk_space, server.files.cut_after};
    // The coroutine waits here until the thread is done, so the lambda can refer to its local
    // variables. `server.tell` is called only after that, outside the thread.
    auto outcome = CO_TRY(co_await runtime.on_thread([&] {
        return ticket.upload_size ? take_file(carrier, ticket, limits)
                                  : give_file(carrier, ticket.file, ticket.seal, limits);
    }));
    if (server.files.tells_outcomes)
        server.tell(ticket.client,
                    build_command_text("notifystatusfiletransfer", {{"clientftfid", ticket.number},
                                                                    {"status", std::to_string(outcome.id)},
                                                                    {"msg", outcome.text}}));
    // Closes the TCP connection a little later, so that the client gets the result of the transfer first. The
    // connection belongs to `carrier`, and closes when `post` destroys it.
    runtime.post([closing = std::move(carrier)] {});
    co_return Result<>();
}

}  // namespace kq
