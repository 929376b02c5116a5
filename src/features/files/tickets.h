#pragma once

#include <memory>
#include <optional>

#include "features/files/transfer_connection.h"
#include "features/files/transfers.h"

namespace kq {

// Asks a server to grant a transfer (the answer is a ticket), and finds out whether the file has arrived. For
// transfers.cpp.

struct TransferStatus;

struct TransferTicket {
    TransferRoute route;
    std::optional<std::uint64_t> size;  // the file's size, only for a download
    RemoteFile file;
    std::shared_ptr<TransferStatus> transfer;
};

Task<TransferTicket> ask_for_upload(std::shared_ptr<Tab> tab, RemoteFile file, std::uint64_t size,
                                    Existing existing);
// The ticket for a download always has the file's size.
Task<TransferTicket> ask_for_download(std::shared_ptr<Tab> tab, RemoteFile file);

// Each file is sent over a separate connection. Call these functions after that connection has ended. `moved`
// is the result of sending or receiving the file. The functions succeed if the whole file has arrived, and
// otherwise return the error. If the connection has failed, they also wait for the server's message about the
// transfer, because this message names the reason more exactly.
Task<> judge_upload(std::shared_ptr<Tab> tab, const TransferTicket& ticket, std::uint64_t size,
                    Result<> moved, const std::function<bool()>& is_wanted);
Task<> judge_download(Runtime& runtime, const TransferTicket& ticket, Result<> moved);

}  // namespace kq
