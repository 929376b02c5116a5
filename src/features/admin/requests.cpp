/*
 * Helpers shared by the handlers for administrators. Some check the values of a request before
 * anything is sent, and others fetch rows and read their properties. records_of then turns the
 * rows into the JSON array for the page, with a function that each handler supplies.
 */
#include "features/admin/requests.h"

#include <set>

#include "base/clean_text.h"
#include "session/properties.h"
#include "session/requests.h"

namespace kq {
namespace {

// Compares whole rows by their JSON text. Rows that differ in a single property both stay.
Rows without_repeats(Rows rows) {
    std::set<std::string> seen;
    std::erase_if(rows, [&](auto& row) { return !seen.insert(json_text(Json(row))).second; });
    return rows;
}

}  // namespace

Task<Rows> ask_for_records(std::shared_ptr<Tab> tab, std::string command, Parameters params,
                           std::vector<std::string> switches) {
    co_return without_repeats(
        CO_TRY(co_await ask_for_list(tab, std::move(command), std::move(params), std::move(switches))));
}

Result<std::string> required_text(const IpcRequest& request, const char* key) {
    auto text = request.text(key);
    if (text.empty()) return fail(std::string("Ungültiger Wert: ") + key);
    return text;
}

// A value that is missing, is no integer or is below the least one gives the same error.
Result<std::int64_t> required_number(const IpcRequest& request, const char* key, std::int64_t least) {
    auto number = lenient_integer_at(request.payload, key);
    if (!number || *number < least) return fail(std::string("Ungültiger Wert: ") + key);
    return *number;
}

std::int64_t first_integer(const PropertyMap& row, Names names, std::int64_t fallback) {
    for (auto name : names)
        if (row.contains(name)) return integer_of(row, name, fallback);
    return fallback;
}

// A property that is present but empty counts as found. With the names a and b, a row with a=""
// and b="x" gives "", not "x".
std::string first_text(const PropertyMap& row, Names names, std::string fallback) {
    for (auto name : names)
        if (auto found = row.find(name); found != row.end()) return found->second;
    return fallback;
}

std::string first_line(const PropertyMap& row, Names names, std::string fallback) {
    return clean_line(first_text(row, names, std::move(fallback)));
}

void put(Json& record, const char* name, std::string text) {
    if (!text.empty()) record[name] = std::move(text);
}

void put(Json& record, const char* name, std::int64_t number) {
    if (number) record[name] = number;
}

// If there are no rows, or all results are null, this returns an empty array and not null.
Json records_of(const Rows& rows, Json (*record)(const PropertyMap& row)) {
    Json records = Json::array();
    for (auto& row : rows)
        if (auto made = record(row); !made.is_null()) records.push_back(std::move(made));
    return records;
}

}  // namespace kq
