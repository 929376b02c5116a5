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
    // Makes the caller's error from the "error" line of a refusal.
    std::function<Error(const PropertyMap&)> judge = server_error;
    std::size_t most_bytes = 128 << 20;  // of all rows together; what comes beyond is not kept

    using Answered = std::function<void(bool accepted)>;

    // Opens a request and gives the command text to send.
    std::string add(Request request, Answered answered = [](bool) {});

    // Drops the newest request, which could not be sent. Its caller gets `reason`.
    void withdraw_newest(Error reason);

    // Takes every command of the server: it may add a row to an answer, or complete the answer.
    void take(const Command& command);

    // The command that this "error" line answers; "" if it answers no open request.
    std::string_view answered_command(const Command& error) const;

  private:
    struct OpenRequest {
        std::string command;
        ReplySender<CommandReply> reply;
        Answered answered;
        std::vector<PropertyMap> rows;
        bool has_codes;         // its rows have return codes: rows without one are news, no answer
        std::size_t bytes = 0;  // memory of its rows, roughly
    };
    using Requests = std::map<std::uint64_t, OpenRequest>;  // by the number in their return code
    Requests requests;                                      // the oldest request is the first
    std::uint64_t last_number = 0;
    std::size_t bytes = 0;  // memory of all rows

    void complete(Requests::iterator request, const PropertyMap& error);
    void keep(OpenRequest& open, const Command& row);
    Requests::iterator forget(Requests::iterator request);
    void forget_given_up(Requests::iterator end);
};

// The complete row of an answer. If a row has no command name, its first word, "key=value", stands in the
// place of the name: this puts it back into the row.
PropertyMap answer_row(const Command& command);

}  // namespace kq
