#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "protocol/command.h"
#include "runtime/queue.h"
#include "runtime/reply.h"
#include "voice/voice_types.h"

namespace kq {

struct Tab;

using Rows = std::vector<PropertyMap>;

// The answer of the server to one request: its rows, or its error text.
using CommandReply = Result<Rows>;

// A command for the server.
struct Request {
    std::string command;
    Parameters params;
    std::vector<std::string> switches;
    ReplySender<CommandReply> reply;  // empty when nobody waits for the answer
};

namespace failure {
// The connection ended before the answer came, so the server may have carried out the command.
constexpr std::string_view unanswered = "unanswered";
}  // namespace failure

// "Command timeout: <command>": the server has not answered in time.
Error timeout_error(std::string_view command);

// What a tab hands to its connection task, in order.
struct Disconnect {};
using Outgoing = std::variant<Request, VoicePacket, Disconnect>;

// Sends a command and waits for the answer. Errors: "failure.closed", "Command timeout: <command>",
// or the server's own text.
Task<Rows> send_request(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                        std::vector<std::string> switches = {}, seconds limit = seconds(15));

// Sends a command to the server, but only while the tab is logged in. Otherwise it fails without sending
// anything: after the next login the ids in the command may belong to other people or channels.
Task<Rows> order(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                 std::vector<std::string> switches = {});
// Like `order`, for lists: if the server says that there is nothing, the result has no rows.
Task<Rows> ask_for_list(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                        std::vector<std::string> switches = {});

// Like `send_request`, but without waiting: the command gets its place in the queue at once. The caller waits
// for the receiver as long as it likes, or drops it.
Result<ReplyReceiver<CommandReply>> begin_request(Tab& tab, std::string command, Parameters params = {},
                                                  std::vector<std::string> switches = {});

// For commands whose answer nobody needs.
void send_command(Tab& tab, std::string command, Parameters params = {});

}  // namespace kq
