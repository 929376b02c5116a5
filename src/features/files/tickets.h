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
// beside it: true = it has them all. Not every server says so; false = it has said nothing so far.
Task<bool> hear_verdict(Runtime& runtime, const TransferTicket& ticket, milliseconds patience);

}  // namespace kq
