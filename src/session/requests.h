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

// The answer of the server to one request: its rows, or its error text.
using CommandReply = Result<std::vector<PropertyMap>>;

// A command for the server.
struct Request {
    std::string command;
    Parameters params;
    std::vector<std::string> switches;
    ReplySender<CommandReply> reply;  // empty when nobody waits for the answer
};

namespace failure {
constexpr std::string_view unanswered = "unanswered";  // the connection ended first: it may have been done
}

// "Command timeout: <command>": the server has not answered in time.
Error timeout_error(std::string_view command);

// What a tab hands to its connection task, in order.
struct Disconnect {};
using Outgoing = std::variant<Request, VoicePacket, Disconnect>;

// Sends a command and waits for the answer. Errors: "failure.closed", "Command timeout: <command>",
// or the server's own text.
Task<std::vector<PropertyMap>> send_request(std::shared_ptr<Tab> tab, std::string command,
                                            Parameters params = {}, std::vector<std::string> switches = {},
                                            seconds limit = seconds(15));

// The same without waiting: the command has its place in the order at once, the caller waits on the receiver
// as long as he likes, or drops it.
Result<ReplyReceiver<CommandReply>> begin_request(Tab& tab, std::string command, Parameters params = {},
                                                  std::vector<std::string> switches = {});

// For commands whose answer nobody needs.
void send_command(Tab& tab, std::string command, Parameters params = {});

}  // namespace kq
