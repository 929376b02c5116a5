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

using Rows = std::vector<PropertyMap>;

// Has the server carry out a command, and gives the rows of its answer. Fails without sending anything once
// the tab is no longer logged in: ids that somebody has read before may mean others afterwards.
Task<Rows> order(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                 std::vector<std::string> switches = {});
// The same for lists: no rows where the server says that there is nothing, and none of them twice.
Task<Rows> ask_for_list(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                        std::vector<std::string> switches = {});

// A command that answers with null, for handlers that do nothing else.
Task<Json> carry_out(TabRegistry& tabs, IpcRequest& request, std::string command, Parameters params);

// What a page has to give; the error names what is missing.
Result<std::string> required_text(const IpcRequest& request, const char* key);
Result<std::int64_t> required_number(const IpcRequest& request, const char* key, std::int64_t least = 1);

// Servers have several names for some properties; the first that a row has counts.
using Names = std::initializer_list<const char*>;
std::int64_t first_integer(const PropertyMap& row, Names names, std::int64_t fallback = 0);
std::string first_text(const PropertyMap& row, Names names, std::string fallback = "");
// For a line of a list or a question: people choose their names, and none may rearrange what stands around
// it.
std::string first_line(const PropertyMap& row, Names names, std::string fallback = "");

// For members that pages do not expect while they say nothing.
void put(Json& record, const char* name, std::string text);
void put(Json& record, const char* name, std::int64_t number);

// What the rows say, in their order, without those that give null.
Json records_of(const Rows& rows, Json (*record)(const PropertyMap& row));

}  // namespace kq
