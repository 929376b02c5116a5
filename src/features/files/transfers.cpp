#include "features/files/transfers.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <deque>
#include <map>
#include <system_error>

#include "base/new_file.h"
#include "base/numbers.h"
#include "base/text.h"
#include "features/files/channel_paths.h"
#include "protocol/password.h"
#include "session/requests.h"

namespace kq {
namespace {

constexpr std::uint16_t usual_port = 30303;
constexpr std::size_t longest_key = 512;
constexpr std::size_t most_listed_bytes = 32 << 20;
constexpr int most_at_once = 4;
constexpr seconds ticket_patience(5);
constexpr milliseconds verdict_patience(300);

// What the server says about one transfer, beside the connection that carries it.
struct Talk {
    explicit Talk(Runtime& runtime) : news(runtime) {}
    std::optional<PropertyMap> ticket;
    std::optional<Error> refusal;
    bool complete = false;
    Signal news;  // one of the above
};

struct Listing {
    Listing(Runtime& runtime, std::int64_t channel, std::string path)
        : channel(channel), path(std::move(path)), end(runtime) {}
    std::int64_t channel;
    std::string path;
    std::vector<PropertyMap> rows;
    std::size_t bytes = 0;
    bool ended = false, lost = false;
    Signal end;
};

// What a server has said about its files. Whoever waits for it owns what he waits for.
struct ServerFiles {
    std::map<std::uint16_t, std::weak_ptr<Talk>> talks;  // by the number that we gave the transfer
    std::uint16_t last_talk = 0;
    std::vector<std::weak_ptr<Listing>> listings;
    std::string listed_path, listed_channel;  // of the row before: the server does not repeat them
    std::string host;                         // where it says that its files are
    std::uint16_t port = usual_port;

    int travelling = 0;                   // large files
    std::deque<ReplySender<bool>> queue;  // of those that follow
};

bool says_missing(const Error& error) {
    auto text = ascii_lower(error.text);
    return error.server_code == 2051 ||
           (error.server_code && (text.contains("file not found") || text.contains("invalid file path")));
}

bool says_empty(const Error& error) {
    auto text = ascii_lower(error.text);
    return error.server_code == 1281 ||
           (error.server_code && (text.contains("database empty") || text.contains("empty result") ||
                                  text.contains("no results")));
}

// Listings

std::shared_ptr<Listing> find_pending_listing(ServerFiles& files, const std::string& path,
                                              const std::string& channel) {
    std::erase_if(files.listings, [](auto& listing) { return listing.expired(); });
    auto cid = parse_integer(trim(channel));
    std::vector<std::shared_ptr<Listing>> found;
    for (auto& kept : files.listings)
        if (auto listing = kept.lock(); !listing->ended && (!cid || listing->channel == *cid) &&
                                        (path.empty() || listing->path == normalize_channel_dir(path)))
            found.push_back(listing);
    return found.empty() || (path.empty() && found.size() > 1) ? nullptr : found.front();
}

void take_row(Tab& tab, const Command& command) {
    auto& files = tab.of<ServerFiles>();
    auto row = command.params;
    for (auto [key, last] : {std::pair("path", &files.listed_path), {"cid", &files.listed_channel}})
        if (auto& value = row[key]; value.empty())
            value = *last;
        else
            *last = value;
    if (row["path"].empty()) return;
    auto listing = find_pending_listing(files, row["path"], row["cid"]);
    if (!listing) return;
    for (auto& [key, value] : row) listing->bytes += key.size() + value.size() + 100;
    if (listing->bytes <= most_listed_bytes) listing->rows.push_back(std::move(row));
}

void end_listing(Tab& tab, const Command& command) {
    auto& files = tab.of<ServerFiles>();
    files.listed_path = files.listed_channel = "";
    auto listing =
        find_pending_listing(files, prop_text(command.params, "path"), prop_text(command.params, "cid"));
    if (!listing) return;
    listing->ended = true;
    listing->end.notify();
}

// Tickets

std::shared_ptr<Talk> begin_talk(Tab& tab) {
    auto& files = tab.of<ServerFiles>();
    std::erase_if(files.talks, [](auto& talk) { return talk.second.expired(); });
    if (++files.last_talk == 0) ++files.last_talk;
    auto talk = std::make_shared<Talk>(tab.registry.runtime);
    files.talks[files.last_talk] = talk;
    return talk;
}

std::shared_ptr<Talk> find_talk(Tab& tab, const Command& command) {
    auto number = parse_integer<std::uint16_t>(trim(prop_text(command.params, "clientftfid")));
    auto& talks = tab.of<ServerFiles>().talks;
    auto talk = talks.find(number.value_or(0));
    return talk == talks.end() ? nullptr : talk->second.lock();
}

void take_ticket(Tab& tab, const Command& command) {
    auto& files = tab.of<ServerFiles>();
    auto said = prop_text(command.params, "ip");
    auto host = trim(said);
    if (!host.empty() && host != "0" && host != "::" && host != "0.0.0.0")
        files.host = trim(host.substr(0, host.find(',')));
    if (auto port = parse_integer<std::uint16_t>(trim(prop_text(command.params, "port"))); port.value_or(0))
        files.port = *port;
    if (auto talk = find_talk(tab, command)) {
        talk->ticket = command.params;
        talk->news.notify();
    }
}

void take_status(Tab& tab, const Command& command) {
    auto talk = find_talk(tab, command);
    auto status = parse_integer(trim(prop_text(command.params, "status")));
    if (!talk || !status) return;
    if (*status == 0 || *status == 2065) {
        talk->complete = true;
    } else {
        auto text = limited_text(prop_text(command.params, "msg"));
        if (text.empty()) text = "Datei-Transfer fehlgeschlagen (" + std::to_string(*status) + ")";
        talk->refusal = Error{.text = text, .server_code = *status};
    }
    talk->news.notify();
}

// A new login: what was asked before gets no answer any more.
void start_anew(Tab& tab) {
    auto& files = tab.of<ServerFiles>();
    for (auto& kept : files.listings)
        if (auto listing = kept.lock()) {
            listing->ended = listing->lost = true;
            listing->end.notify();
        }
    files.listings.clear();
    files.listed_path = files.listed_channel = files.host = "";
    files.port = usual_port;
}

struct Grant {
    TransferRoute route;
    std::optional<std::uint64_t> size;  // of a download
    std::shared_ptr<Talk> talk;
};

Result<Grant> read_transfer_ticket(Tab& tab, const PropertyMap& ticket, std::shared_ptr<Talk> talk) {
    auto& files = tab.of<ServerFiles>();
    auto key = prop_text(ticket, "ftkey");
    auto is_control = [](unsigned char letter) { return letter < 32 || letter == 127; };
    if (key.size() > longest_key || std::ranges::any_of(key, is_control))
        return fail("Datei-Transfer fehlgeschlagen");
    std::string_view server = tab.session.found_at;
    server = server.substr(0, server.rfind(':'));
    if (server.starts_with('[')) server = server.substr(1, server.size() - 2);
    if (server.empty()) return fail("Kein File-Transfer-Host verfügbar");
    return Grant{
        {.server = std::string(server), .announced = files.host, .port = files.port, .key = std::move(key)},
        parse_integer<std::uint64_t>(trim(prop_text(ticket, "size"))),
        std::move(talk)};
}

Task<Grant> ask_for_ticket(std::shared_ptr<Tab> tab, std::string command, RemoteFile file, Parameters more) {
    auto path = resolve_channel_file_path(file.channel, file.path);
    Runtime& runtime = tab->registry.runtime;
    Error missing;
    for (auto& form : transfer_path_forms(path)) {
        auto talk = begin_talk(*tab);
        Parameters params{{"path", form},
                          {"name", path.name},
                          {"cid", std::to_string(file.channel)},
                          {"cpw", hash_password(file.password)}};
        params.insert(params.end(), more.begin(), more.end());
        params.emplace_back("clientftfid", std::to_string(tab->of<ServerFiles>().last_talk));
        auto answer = co_await send_request(tab, command, std::move(params));
        if (!answer && says_missing(answer.error())) {
            missing = answer.error();
            continue;
        }
        auto rows = CO_TRY(std::move(answer));
        if (auto row = std::ranges::find_if(rows, [](auto& each) { return each.contains("ftkey"); });
            row != rows.end())
            co_return read_transfer_ticket(*tab, *row, talk);
        auto end = runtime.now() + ticket_patience;
        while (!talk->ticket && !talk->refusal)
            if (!co_await talk->news.wait(end))
                co_return fail("file transfer: keine Antwort auf " + command, failure::transfer);
        if (talk->refusal) co_return std::unexpected(*talk->refusal);
        co_return read_transfer_ticket(*tab, *talk->ticket, talk);
    }
    co_return std::unexpected(missing);
}

Task<Grant> ask_for_download(std::shared_ptr<Tab> tab, RemoteFile file) {
    auto grant = CO_TRY(co_await ask_for_ticket(std::move(tab), "ftinitdownload", std::move(file),
                                                {{"seekpos", "0"}, {"proto", "1"}}));
    // Without a size nobody knows when the file is whole.
    if (!grant.size) co_return fail("Der Server sagt nicht, wie groß die Datei ist");
    co_return grant;
}

// The bytes have passed, or the connection broke off. Whether the server has kept them, and why not, it says
// beside it; not every server says that all is well.
Task<> hear_verdict(Runtime& runtime, std::shared_ptr<Talk> talk, Result<> moved) {
    if (!moved && moved.error().kind != failure::transfer)
        co_return moved;  // it is not to do with the server
    auto end = runtime.now() + verdict_patience;
    while (!talk->refusal && !talk->complete)
        if (!co_await talk->news.wait(end)) break;
    if (talk->refusal) co_return std::unexpected(*talk->refusal);
    co_return moved;
}

// A large file on its way, as the runtime thread sees it. Belongs to the task that waits for the transfer,
// and so outlives it.
struct Journey {
    std::shared_ptr<Tab> tab;
    TransferObserver observer;
    std::uint64_t size;
    std::atomic<bool> over = false;  // who leaves a server takes nothing more from it

    static inline int under_way = 0;  // of the whole program, for its end
    struct Mark {
        Mark() { ++under_way; }
        ~Mark() { --under_way; }
    } mark{};

    ByteCounter counter() {
        return [this, next = Time()](std::uint64_t bytes) mutable {
            auto now = Clock::now();
            if (now < next && bytes < size) return !over;
            next = now + milliseconds(100);
            tab->registry.runtime.post([this, bytes] {
                over = tab->closed;
                observer.moved(bytes);
            });
            return !over;
        };
    }
};

// Who drops a hundred files somewhere does not flood the server with them: a few travel at a time, the others
// follow in their order. The turn ends with what this gives.
boost::asio::awaitable<std::shared_ptr<void>> take_turn(std::shared_ptr<Tab> tab) {
    auto& files = tab->of<ServerFiles>();
    if (files.travelling < most_at_once) {
        ++files.travelling;
    } else {
        auto [sender, receiver] = make_reply<bool>(tab->registry.runtime);
        files.queue.push_back(std::move(sender));
        co_await receiver.wait();
    }
    co_return std::shared_ptr<void>(nullptr, [tab](auto) {
        auto& queue = tab->of<ServerFiles>().queue;
        if (queue.empty()) {
            --tab->of<ServerFiles>().travelling;
        } else {
            queue.front().send(true);
            queue.pop_front();
        }
    });
}

Task<> upload(std::shared_ptr<Tab> tab, RemoteFile file, std::uint64_t size, ByteSource source,
              TransferObserver observer) {
    if (!size) co_return fail("Datei ist leer");
    Runtime& runtime = tab->registry.runtime;
    auto grant = CO_TRY(co_await ask_for_ticket(
        tab, "ftinitupload", std::move(file),
        {{"size", std::to_string(size)}, {"overwrite", "1"}, {"resume", "0"}, {"proto", "1"}}));
    Journey journey{tab, std::move(observer), size};
    journey.observer.started(size);
    auto moved = co_await runtime.on_thread(
        [&, source = std::move(source)] { return send_file(grant.route, size, source, journey.counter()); });
    co_return co_await hear_verdict(runtime, grant.talk, std::move(moved));
}

struct OpenFile {
    int number;
    std::uint64_t size = 0;
    ~OpenFile() { ::close(number); }
};

Result<std::shared_ptr<OpenFile>> open_source(const fs::path& path) {
    auto reason = [](int code) { return fail(std::generic_category().message(code)); };
    int number = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (number < 0) return reason(errno);
    auto file = std::make_shared<OpenFile>(number);
    struct stat info{};
    if (::fstat(number, &info) != 0) return reason(errno);
    if (!S_ISREG(info.st_mode)) return reason(S_ISDIR(info.st_mode) ? EISDIR : EINVAL);
    file->size = std::uint64_t(info.st_size);
    return file;
}

Result<> save(const TransferRoute& route, std::uint64_t size, const fs::path& destination,
              const ByteCounter& count) {
    auto file = TRY(NewFile::create_document(destination, "." + random_hex(8) + ".part"));
    std::error_code error;
    auto space = fs::space(file.beside().parent_path(), error);
    if (!error && space.available < size) return fail(std::generic_category().message(ENOSPC));
    TRY(receive_file(route, size, [&](std::string_view piece) { return file.write(piece); }, count));
    return file.finish(file.replaces());
}

}  // namespace

Task<std::string> download_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::size_t limit) {
    auto grant = CO_TRY(co_await ask_for_download(tab, std::move(file)));
    if (*grant.size > limit) co_return fail("Die Datei ist zu groß");
    Runtime& runtime = tab->registry.runtime;
    auto bytes =
        co_await runtime.on_thread([route = grant.route, size = *grant.size]() -> Result<std::string> {
            std::string received;
            auto take = [&](std::string_view piece) {
                received += piece;
                return Result<>();
            };
            TRY(receive_file(route, size, take, [](auto) { return true; }));
            return received;
        });
    if (!bytes) CO_TRY(co_await hear_verdict(runtime, grant.talk, std::unexpected(bytes.error())));
    co_return bytes;
}

Task<> upload_bytes(std::shared_ptr<Tab> tab, RemoteFile file, std::string bytes, TransferObserver observer) {
    auto size = bytes.size();
    auto source = [bytes = std::move(bytes), at = std::size_t(0)](std::span<char> piece) mutable {
        auto count = bytes.copy(piece.data(), piece.size(), at);
        at += count;
        return Result<std::size_t>(count);
    };
    return upload(std::move(tab), std::move(file), size, std::move(source), std::move(observer));
}

Task<> upload_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path path, TransferObserver observer) {
    auto turn = co_await take_turn(tab);
    auto local = CO_TRY(co_await tab->registry.runtime.on_pool([&] { return open_source(path); }));
    auto source = [local](std::span<char> piece) -> Result<std::size_t> {
        for (;;) {
            auto count = ::read(local->number, piece.data(), piece.size());
            if (count >= 0) return std::size_t(count);
            if (errno != EINTR) return fail(std::generic_category().message(errno));
        }
    };
    co_return co_await upload(std::move(tab), std::move(file), local->size, std::move(source),
                              std::move(observer));
}

Task<> download_file(std::shared_ptr<Tab> tab, RemoteFile file, fs::path destination,
                     TransferObserver observer) {
    auto turn = co_await take_turn(tab);
    auto grant = CO_TRY(co_await ask_for_download(tab, std::move(file)));
    Runtime& runtime = tab->registry.runtime;
    Journey journey{tab, std::move(observer), *grant.size};
    journey.observer.started(journey.size);
    auto saved = co_await runtime.on_thread(
        [&] { return save(grant.route, journey.size, destination, journey.counter()); });
    if (!saved) CO_TRY(co_await hear_verdict(runtime, grant.talk, std::move(saved)));
    co_return Result<>();
}

Task<std::vector<PropertyMap>> list_files(std::shared_ptr<Tab> tab, RemoteFile folder, seconds patience) {
    Runtime& runtime = tab->registry.runtime;
    auto listing = std::make_shared<Listing>(runtime, folder.channel, normalize_channel_dir(folder.path));
    tab->of<ServerFiles>().listings.push_back(listing);
    auto answer = co_await send_request(tab, "ftgetfilelist",
                                        {{"cid", std::to_string(folder.channel)},
                                         {"path", listing->path},
                                         {"cpw", hash_password(folder.password)}});
    if (answer) {
        auto end = runtime.now() + patience;
        if (!listing->ended) co_await listing->end.wait(end);
    } else if (!says_empty(answer.error())) {
        co_return std::unexpected(answer.error());
    }
    if (listing->lost) co_return fail("Verbindung geschlossen");
    co_return std::move(listing->rows);
}

Task<> delete_file(std::shared_ptr<Tab> tab, RemoteFile file) {
    auto path = resolve_channel_file_path(file.channel, file.path);
    Error missing;
    for (auto& form : transfer_path_forms(path)) {
        auto answer = co_await send_request(tab, "ftdeletefile",
                                            {{"path", form},
                                             {"name", path.name},
                                             {"cid", std::to_string(file.channel)},
                                             {"cpw", hash_password(file.password)}});
        if (answer) co_return Result<>();
        missing = answer.error();
        if (!says_missing(missing)) break;
    }
    co_return std::unexpected(missing);
}

Task<> end_transfers(Runtime& runtime) {
    for (auto end = runtime.now() + seconds(1); Journey::under_way > 0 && runtime.now() < end;)
        co_await runtime.sleep_for(milliseconds(10));
    co_return Result<>();
}

void follow_transfers(TabRegistry& tabs) {
    tabs.follow("notifyfilelist", take_row);
    tabs.follow("notifyfilelistfinished", end_listing);
    tabs.follow("notifystartupload", take_ticket);
    tabs.follow("notifystartdownload", take_ticket);
    tabs.follow("notifystatusfiletransfer", take_status);
    tabs.follow("initserver", [](Tab& tab, auto&) { start_anew(tab); });
}

}  // namespace kq
