#pragma once

#include <memory>
#include <optional>

#include "features/files/transfer_connection.h"
#include "features/files/transfers.h"

namespace kq {

// How a server grants transfers, and says what became of them: for transfers.cpp.

struct TransferTalk;

struct TransferTicket {
    TransferRoute route;
    std::optional<std::uint64_t> size;  // of a download
    std::shared_ptr<TransferTalk> talk;
};

// `command` is "ftinitupload" or "ftinitdownload", `more` what it takes beside the file.
Task<TransferTicket> ask_for_ticket(std::shared_ptr<Tab> tab, std::string command, RemoteFile file,
                                    Parameters more);

// The bytes have passed, or the connection broke off. Whether the server has kept them, and why not, it says
// beside it; not every server says that all is well.
Task<> hear_verdict(Runtime& runtime, TransferTicket ticket, Result<> moved);

}  // namespace kq
