#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "session/refusals.h"
#include "session/requests.h"

namespace kq {

// The requests of one wire that wait for the server's answer. Each goes out with a return code of its own;
// the answer's rows come first, then an "error" line with that code, which also reports success.
class OpenRequests {
  public:
    // What the "error" line of a refusal stands for.
    std::function<Error(const PropertyMap&)> judge = server_error;
    std::size_t most_bytes = 128 << 20;  // of all rows together; what comes beyond is not kept

    using Answered = std::function<void(bool accepted)>;

    // The command text to send. The request is open from now on.
    std::string add(Request request, Answered answered = [](bool) {});

    // The newest request could not be sent.
    void withdraw_newest(Error reason);

    // Takes what a command of the server adds to an answer, or completes it.
    void take(const Command& command);

    // Which command this "error" line answers; "" when none that is open.
    std::string_view answered_command(const Command& error) const;

  private:
    struct OpenRequest {
        std::string command;
        ReplySender<CommandReply> reply;
        Answered answered;
        std::vector<PropertyMap> rows;
        bool has_codes;         // in its rows: what comes, or has come, without is news
        std::size_t bytes = 0;  // of its rows, about
    };
    using Requests = std::map<std::uint64_t, OpenRequest>;  // by the number in their return code
    Requests requests;                                      // so the oldest is the first
    std::uint64_t last_number = 0;
    std::size_t bytes = 0;  // of the rows of all

    void complete(Requests::iterator request, const PropertyMap& error);
    void keep(OpenRequest& open, const Command& row);
    Requests::iterator forget(Requests::iterator request);
    void forget_given_up(Requests::iterator end);
};

// A row of an answer without a command name comes with its first word, "key=value", in the place of the name.
// This is the whole row.
PropertyMap answer_row(const Command& command);

}  // namespace kq
