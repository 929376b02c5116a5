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

// A list, none of whose rows comes twice. Not for what is read page by page, where a full page means that
// there are more.
Task<Rows> ask_for_records(std::shared_ptr<Tab> tab, std::string command, Parameters params = {},
                           std::vector<std::string> switches = {});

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
