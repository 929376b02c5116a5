#include "features/files/tickets.h"

#include <map>

#include "base/numbers.h"
#include "base/text.h"
#include "features/files/channel_paths.h"
#include "protocol/password.h"
#include "protocol/sealed_pieces.h"
#include "runtime/endpoint.h"
#include "session/properties.h"
#include "session/refusals.h"
#include "session/requests.h"

namespace kq {

// What the server has said about one transfer. These messages arrive on the voice connection. The file itself
// has a separate connection.
struct TransferStatus {
    explicit TransferStatus(Tab& tab)
        : news(tab.registry.runtime), tab_closes(tab.scope.at_end([this] { news.notify(); })) {}
    ~TransferStatus() { tab_closes.withdraw(); }
    std::optional<PropertyMap> ticket;
    std::optional<Error> refusal;
    bool complete = false;
    Signal news;  // notified when one of the members above has changed, or the tab has closed
    Scope::Ending tab_closes;
};

namespace {

constexpr std::uint16_t usual_port = 30303;
constexpr std::size_t longest_key = 512;
constexpr std::size_t most_listed_bytes = 32 << 20;
constexpr seconds ticket_patience(5);
constexpr milliseconds verdict_patience(300), between_looks(3000);
constexpr seconds arrival_patience(45);

struct Listing {
    Listing(Tab& tab, std::int64_t channel, std::string path)
        : channel(channel),
          path(std::move(path)),
          end(tab.registry.runtime),
          login_ends(tab.login.at_end([this] { finish(true); })) {}
    ~Listing() { login_ends.withdraw(); }
    void finish(bool without_the_rest) {
        lost |= without_the_rest;
        ended = true;
        end.notify();
    }

    std::int64_t channel;
    std::string path;
    std::vector<PropertyMap> rows;
    std::size_t bytes = 0;
    bool ended = false, lost = false;
    Signal end;
    // When the login ends, the server forgets the request for this list. This callback then ends the wait for
    // the list.
    Scope::Ending login_ends;
};

// The running transfers of a tab. Each `TransferStatus` belongs to the task that waits for the transfer, so
// the map has only weak pointers.
struct Transfers {
    // The running transfers, by the number that the program has given them.
    std::map<std::uint16_t, std::weak_ptr<TransferStatus>> by_number;
    std::uint16_t last = 0;
};

// What the server has told the program about its files since the last login. `listings` has the file lists
// that the program has requested. Each list belongs to the task that waits for it.
struct ServerFiles {
    std::vector<std::weak_ptr<Listing>> listings;
    // The path and the channel of the previous row in a list: the server leaves them out if the next row has
    // the same ones.
    std::string listed_path, listed_channel;
    std::string host;  // the host for file transfers, as the server has named it
    std::uint16_t port = usual_port;
};

// ---- Lists of the files in a folder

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
    auto& files = tab.of_login<ServerFiles>();
    auto row = command.params;
    for (auto [key, last] : {std::pair("path", &files.listed_path), {"cid", &files.listed_channel}})
        if (auto& value = row[key]; value.empty())
            value = *last;
        else
            *last = limited_text(value);
    if (row["path"].empty()) return;
    auto listing = find_pending_listing(files, row["path"], row["cid"]);
    if (!listing) return;
    for (auto& [key, value] : row) listing->bytes += key.size() + value.size() + 100;
    if (listing->bytes <= most_listed_bytes) listing->rows.push_back(std::move(row));
}

void end_listing(Tab& tab, const Command& command) {
    auto& files = tab.of_login<ServerFiles>();
    files.listed_path = files.listed_channel = "";
    auto listing =
        find_pending_listing(files, prop_text(command.params, "path"), prop_text(command.params, "cid"));
    if (!listing) return;
    listing->finish(false);
}

// ---- Tickets, by which the server grants a transfer

std::shared_ptr<TransferStatus> begin_transfer(Tab& tab) {
    auto& transfers = tab.of<Transfers>();
    std::erase_if(transfers.by_number, [](auto& transfer) { return transfer.second.expired(); });
    if (++transfers.last == 0) ++transfers.last;
    auto transfer = std::make_shared<TransferStatus>(tab);
    transfers.by_number[transfers.last] = transfer;
    return transfer;
}

std::shared_ptr<TransferStatus> find_transfer(Tab& tab, const Command& command) {
    auto number = parse_integer<std::uint16_t>(trim(prop_text(command.params, "clientftfid")));
    auto& transfers = tab.of<Transfers>().by_number;
    auto transfer = transfers.find(number.value_or(0));
    return transfer == transfers.end() ? nullptr : transfer->second.lock();
}

// Stores the host and the port that a ticket names, also for later tickets that leave them out.
void remember_file_server(Tab& tab, const PropertyMap& ticket) {
    auto& files = tab.of_login<ServerFiles>();
    auto said = prop_text(ticket, "ip");
    auto host = trim(said);
    if (!host.empty() && host != "0" && host != "::" && host != "0.0.0.0")
        files.host = trim(host.substr(0, host.find(',')));
    if (auto port = parse_integer<std::uint16_t>(trim(prop_text(ticket, "port"))); port.value_or(0))
        files.port = *port;
}

void take_ticket(Tab& tab, const Command& command) {
    remember_file_server(tab, command.params);
    if (auto transfer = find_transfer(tab, command)) {
        transfer->ticket = command.params;
        transfer->news.notify();
    }
}

void take_status(Tab& tab, const Command& command) {
    auto transfer = find_transfer(tab, command);
    auto status = parse_integer(trim(prop_text(command.params, "status")));
    if (!transfer || !status) return;
    if (*status == 0 || *status == 2065) {
        transfer->complete = true;
    } else {
        auto error = refusal_error(limited_text(prop_text(command.params, "msg")), *status);
        if (error.text.empty())
            error =
                reworded(std::move(error), "failure.detailed",
                         {{"failure", make_error("failure.transfer")}, {"detail", std::to_string(*status)}});
        transfer->refusal = std::move(error);
    }
    transfer->news.notify();
}

Result<TransferTicket> read_transfer_ticket(Tab& tab, const PropertyMap& ticket, RemoteFile file,
                                            std::shared_ptr<TransferStatus> transfer) {
    auto& files = tab.of_login<ServerFiles>();
    auto key = prop_text(ticket, "ftkey");
    auto is_control = [](unsigned char letter) { return letter < 32 || letter == 127; };
    if (key.size() > longest_key || std::ranges::any_of(key, is_control)) return fail("failure.transfer");
    std::string server(host_of(tab.session.found_at));
    if (server.empty()) return fail("failure.transferHost");
    auto seal = from_base64(trim(prop_text(ticket, "seal"))).value_or("?");
    if (!seal.empty() && seal.size() != SealedPieces::key_size) return fail("failure.transfer");
    return TransferTicket{{.server = std::move(server),
                           .announced = files.host,
                           .port = files.port,
                           .key = std::move(key),
                           .seal = std::move(seal)},
                          parse_integer<std::uint64_t>(trim(prop_text(ticket, "size"))),
                          std::move(file),
                          std::move(transfer)};
}

// `command` is "ftinitupload" or "ftinitdownload". `more` has the command's parameters, except those that
// name the file.
Task<TransferTicket> ask_for_ticket(std::shared_ptr<Tab> tab, std::string command, RemoteFile file,
                                    Parameters more) {
    auto path = resolve_channel_file_path(file.channel, "", file.path);  // keeps blanks in the name
    Runtime& runtime = tab->registry.runtime;
    Error missing;
    for (auto& form : transfer_path_forms(path)) {
        auto transfer = begin_transfer(*tab);
        Parameters params{{"path", form},
                          {"name", path.name},
                          {"cid", std::to_string(file.channel)},
                          {"cpw", hash_password(file.password)}};
        params.insert(params.end(), more.begin(), more.end());
        params.emplace_back("seal", "1");
        params.emplace_back("clientftfid", std::to_string(tab->of<Transfers>().last));
        auto answer = co_await send_request(tab, command, std::move(params));
        if (!answer && refusal_kind(answer.error()) == refusal::file_missing) {
            missing = answer.error();
            continue;
        }
        auto rows = CO_TRY(std::move(answer));
        if (auto row = std::ranges::find_if(rows, [](auto& each) { return each.contains("ftkey"); });
            row != rows.end()) {
            remember_file_server(*tab, *row);
            co_return read_transfer_ticket(*tab, *row, std::move(file), transfer);
        }
        auto end = runtime.now() + ticket_patience;
        while (!transfer->ticket && !transfer->refusal)
            if (tab->is_closed() || !co_await transfer->news.wait(end))
                co_return std::unexpected(
                    transfer_error(make_error("failure.transferSilent", {{"command", command}})));
        if (transfer->refusal) co_return std::unexpected(*transfer->refusal);
        co_return read_transfer_ticket(*tab, *transfer->ticket, std::move(file), transfer);
    }
    co_return std::unexpected(missing);
}

Task<TransferTicket> ask_to_read(std::shared_ptr<Tab> tab, RemoteFile file) {
    return ask_for_ticket(std::move(tab), "ftinitdownload", std::move(file),
                          {{"seekpos", "0"}, {"proto", "1"}});
}

// Waits for the server's message about how a transfer has ended. Returns true if the transfer is complete,
// and false if no message has arrived in time. Some servers never send this message.
Task<bool> hear_verdict(Runtime& runtime, const TransferTicket& ticket, milliseconds patience) {
    auto transfer = ticket.transfer;
    auto end = runtime.now() + patience;
    while (!transfer->refusal && !transfer->complete)
        if (!co_await transfer->news.wait(end)) break;
    if (transfer->refusal) co_return std::unexpected(*transfer->refusal);
    co_return transfer->complete;
}

// The name under which the server offers an uploaded file for download. The short name "/avatar" of the
// user's own avatar works only for the upload.
RemoteFile as_others_see_it(const Tab& tab, RemoteFile file) {
    if (file.path != "/avatar" || file.channel) return file;
    if (auto self = tab.session.clients.find(tab.session.own_clid))
        if (auto key = avatar_key_from_uid(prop_text(*self, "client_unique_identifier")))
            file.path += "_" + *key;
    return file;
}

}  // namespace

Task<TransferTicket> ask_for_upload(std::shared_ptr<Tab> tab, RemoteFile file, std::uint64_t size,
                                    Existing existing) {
    return ask_for_ticket(std::move(tab), "ftinitupload", std::move(file),
                          {{"size", std::to_string(size)},
                           {"overwrite", existing == Existing::replaced ? "1" : "0"},
                           {"resume", "0"},
                           {"proto", "1"}});
}

Task<TransferTicket> ask_for_download(std::shared_ptr<Tab> tab, RemoteFile file) {
    auto ticket = CO_TRY(co_await ask_to_read(std::move(tab), std::move(file)));
    // Refuse a download of unknown size. The program could not tell whether the file is complete.
    if (!ticket.size) co_return fail("failure.fileSizeUnknown");
    co_return ticket;
}

Task<> judge_upload(std::shared_ptr<Tab> tab, const TransferTicket& ticket, std::uint64_t size,
                    Result<> moved, const std::function<bool()>& is_wanted) {
    if (!moved && moved.error().kind != failure::transfer)
        // The transfer has failed for a reason on this computer, and not because of the connection. The
        // server does not know this reason, so do not wait for its message.
        co_return moved;
    Runtime& runtime = tab->registry.runtime;
    if (CO_TRY(co_await hear_verdict(runtime, ticket, verdict_patience))) co_return Result<>();
    if (!moved) co_return moved;
    // The server's operating system has received all bytes, but the server program has not confirmed the
    // file. It may have ended or be slow. So request a download of the file: if the server offers the file in
    // its full size, the upload has succeeded.
    const auto file = as_others_see_it(*tab, ticket.file);
    for (auto end = runtime.now() + arrival_patience;;) {
        auto found = co_await ask_to_read(tab, file);
        bool is_missing =
            found ? found->size.value_or(size) != size : refusal_kind(found.error()) == refusal::file_missing;
        if (!found && !found.error().server_code) co_return std::unexpected(found.error());
        // If the server refuses the download, but not because the file is missing, the program cannot check
        // the file. The upload then counts as complete, because the server still answers.
        if (!is_missing) co_return Result<>();
        if (CO_TRY(co_await hear_verdict(runtime, ticket, between_looks))) co_return Result<>();
        if (!is_wanted()) co_return fail("failure.stopped");
        if (runtime.now() >= end)
            co_return incomplete_transfer(found ? *found->size : 0, size, failure::transfer);
    }
}

Task<> judge_download(Runtime& runtime, const TransferTicket& ticket, Result<> moved) {
    if (!moved && moved.error().kind == failure::transfer)
        CO_TRY(co_await hear_verdict(runtime, ticket, verdict_patience));
    co_return moved;
}

Task<FileList> list_files(std::shared_ptr<Tab> tab, RemoteFile folder, seconds patience) {
    Runtime& runtime = tab->registry.runtime;
    auto listing = std::make_shared<Listing>(*tab, folder.channel, normalize_channel_dir(folder.path));
    tab->of_login<ServerFiles>().listings.push_back(listing);
    auto answer = co_await send_request(tab, "ftgetfilelist",
                                        {{"cid", std::to_string(folder.channel)},
                                         {"path", listing->path},
                                         {"cpw", hash_password(folder.password)}});
    bool is_whole = true;
    if (answer) {
        auto end = runtime.now() + patience;
        if (!listing->ended) co_await listing->end.wait(end);
        is_whole = listing->ended && listing->bytes <= most_listed_bytes;
    } else if (!says_empty(answer.error())) {
        co_return std::unexpected(answer.error());
    }
    if (listing->lost) co_return fail("failure.closed");
    co_return FileList{std::move(listing->rows), is_whole};
}

Task<> delete_file(std::shared_ptr<Tab> tab, RemoteFile file) {
    auto path = resolve_channel_file_path(file.channel, "", file.path);  // keeps blanks in the name
    Error missing;
    for (auto& form : transfer_path_forms(path)) {
        auto answer = co_await send_request(tab, "ftdeletefile",
                                            {{"path", form},
                                             {"name", path.name},
                                             {"cid", std::to_string(file.channel)},
                                             {"cpw", hash_password(file.password)}});
        if (answer) co_return Result<>();
        missing = answer.error();
        if (refusal_kind(missing) != refusal::file_missing) break;
    }
    co_return std::unexpected(missing);
}

void follow_transfers(TabRegistry& tabs) {
    tabs.follow("notifyfilelist", take_row);
    tabs.follow("notifyfilelistfinished", end_listing);
    tabs.follow("notifystartupload", take_ticket);
    tabs.follow("notifystartdownload", take_ticket);
    tabs.follow("notifystatusfiletransfer", take_status);
}

}  // namespace kq
