#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "ipc/router.h"
#include "session/registry.h"

namespace kq {

using AdminRequests = std::unordered_map<std::string, Task<Json> (*)(TabRegistry& tabs, IpcRequest& request)>;
extern const AdminRequests ban_requests, privilege_key_requests, complaint_requests, offline_message_requests,
    query_login_requests, client_database_requests, temporary_password_requests, record_requests;

// Requests a list from the server, and removes repeated rows. Do not use this for a list that the server
// sends in several parts. The last part of such a list is recognised by having fewer rows than usual. If
// repeated rows were removed, an earlier part could be mistaken for the last one.
Task<Rows> ask_for_records(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                           std::vector<std::string> switches = {});

// Reads a value that the request must have. If the value is missing, the error names its key.
Result<std::string> required_text(const IpcRequest& request, const char* key);
Result<std::int64_t> required_number(const IpcRequest& request, const char* key, std::int64_t least = 1);

// Some properties have different names on different servers. These functions try the names in order, and read
// the first property that the row has.
using Names = std::initializer_list<const char*>;
std::int64_t first_integer(const PropertyMap& row, Names names, std::int64_t fallback = 0);
std::string first_text(const PropertyMap& row, Names names, std::string fallback = "");
// Like `first_text`, for a text that is shown in a list or a question. People choose their own names, and
// some characters change the direction of a text. These are removed, because they could rearrange the words
// around the name.
std::string first_line(const PropertyMap& row, Names names, std::string fallback = "");

// Adds a member to the record. If its value is "" or 0, adds nothing, because pages expect such members to be
// missing.
void put(Json& record, const char* name, std::string text);
void put(Json& record, const char* name, std::int64_t number);

// Calls `record` for each row, and returns the results in the same order. Results that are null are left out.
Json records_of(const Rows& rows, Json (*record)(const PropertyMap& row));

}  // namespace kq
