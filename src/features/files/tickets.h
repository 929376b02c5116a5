#pragma once

#include <memory>
#include <optional>

#include "features/files/transfer_connection.h"
#include "features/files/transfers.h"

namespace kq {

// Asks a server to grant a transfer (the answer is a ticket), and finds out whether the file has arrived. For
// transfers.cpp.

struct TransferTalk;

struct TransferTicket {
    TransferRoute route;
    std::optional<std::uint64_t> size;  // of a download
    RemoteFile file;
    std::shared_ptr<TransferTalk> talk;
};

Task<TransferTicket> ask_for_upload(std::shared_ptr<Tab> tab, RemoteFile file, std::uint64_t size);
// The ticket for a download always has the file's size.
Task<TransferTicket> ask_for_download(std::shared_ptr<Tab> tab, RemoteFile file);

// Whether a file has arrived, and if not, why. Call these once the connection that carried the file has
// ended, with its result as `moved`: the server may know more about it.
Task<> judge_upload(std::shared_ptr<Tab> tab, const TransferTicket& ticket, std::uint64_t size,
                    Result<> moved, const std::function<bool()>& is_wanted);
Task<> judge_download(Runtime& runtime, const TransferTicket& ticket, Result<> moved);

}  // namespace kq
