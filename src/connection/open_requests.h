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

// All requests of a connection that wait for the server's answer. Each request has its own return code. The
// server first sends the rows of the answer, and then an "error" line with that code, also after a success.
class OpenRequests {
  public:
    // Converts the "error" line of a refused request to the error that the caller gets.
    std::function<Error(const PropertyMap&)> read_error = server_error;
    std::size_t most_bytes = 128 << 20;  // memory limit for the rows of all answers; later rows are dropped

    using Answered = std::function<void(bool accepted)>;

    // Adds a request and returns the command text to send.
    std::string add(Request request, Answered answered = [](bool) {});

    // Call this if the newest request could not be sent. Its caller gets `reason`.
    void withdraw_newest(Error reason);

    // Call this with each command of the server. It may add a row to an answer, or complete the answer.
    void take(const Command& command);

    // Returns the command that this "error" line answers, or "" if it answers no open request.
    std::string_view answered_command(const Command& error) const;

  private:
    struct OpenRequest {
        std::string command;
        ReplySender<CommandReply> reply;
        Answered answered;
        std::vector<PropertyMap> rows;
        bool has_codes;         // each row of the answer has a return code; a row without one is an event
        std::size_t bytes = 0;  // the approximate memory of the rows that have arrived
    };
    using Requests = std::map<std::uint64_t, OpenRequest>;  // by the number in the return code
    Requests requests;                                      // the first request is the oldest
    std::uint64_t last_number = 0;
    std::size_t bytes = 0;  // the approximate memory of the rows of all answers

    void complete(Requests::iterator request, const PropertyMap& error);
    void keep(OpenRequest& open, const Command& row);
    Requests::iterator forget(Requests::iterator request);
    void drop_abandoned(Requests::iterator end);
};

// Returns all properties of a row in an answer. Some rows do not begin with a command name. The parser then
// takes their first "key=value" for the name, and this function adds it to the properties again.
PropertyMap answer_row(const Command& command);

}  // namespace kq
