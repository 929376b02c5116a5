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
    RemoteFile file;
    std::shared_ptr<TransferTalk> talk;
};

Task<TransferTicket> ask_for_upload(std::shared_ptr<Tab> tab, RemoteFile file, std::uint64_t size);
Task<TransferTicket> ask_for_download(std::shared_ptr<Tab> tab, RemoteFile file);  // its size is known

// Whether a file has arrived, and why not, once the connection that carried it has ended with `moved`: the
// server may know it better.
Task<> judge_upload(std::shared_ptr<Tab> tab, const TransferTicket& ticket, std::uint64_t size,
                    Result<> moved, const std::function<bool()>& is_wanted);
Task<> judge_download(Runtime& runtime, const TransferTicket& ticket, Result<> moved);

}  // namespace kq
