#include "connection/known_servers.h"

#include "base/file_name_from.h"
#include "base/text.h"
#include "connection/server_address.h"

namespace kq {
namespace {

constexpr std::string_view file = "known-servers.json", ids_file = "known-server-ids.json";

Result<> change(const fs::path& data_dir, std::string_view name, const std::function<void(Json&)>& what) {
    TRY(update_json_file(data_dir, name, what, [](const Json& entries) { return entries.is_object(); }));
    return {};
}

// Returns the name under which a server's key is stored. "voice.example.org" and "voice.example.org:9987"
// have different names, because they can be two different servers: if an address has no port, the domain's
// SRV record can name another port.
std::string entry_name(std::string_view address) {
    return ascii_lower(srv_domain(address).value_or(with_port(address)));
}

}  // namespace

std::string known_server_key(const fs::path& data_dir, std::string_view address) {
    return from_base64(text_at(read_json_file(data_dir, file), entry_name(address))).value_or("");
}

Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key) {
    std::string before;
    TRY(change(data_dir, file, [&](Json& servers) {
        before = text_at(servers, entry_name(address));
        servers[entry_name(address)] = base64(key);
    }));
    if (before.empty() || before == base64(key)) return {};
    return change(data_dir, ids_file, [&](Json& ids) {
        for (auto& owner : ids)
            if (owner == before) owner = base64(key);
    });
}

ServerIds known_server_ids(const fs::path& data_dir) {
    ServerIds ids;
    for (auto& [id, owner] : read_json_file(data_dir, ids_file).items())
        if (auto key = from_base64(owner.is_string() ? owner.get<std::string>() : ""); key && !key->empty())
            ids[id] = *key;
    return ids;
}

Result<> remember_server_id(const fs::path& data_dir, std::string_view id, std::string_view key) {
    return change(data_dir, ids_file, [&](Json& ids) {
        if (auto name = file_name_from(id); text_at(ids, name).empty()) ids[name] = base64(key);
    });
}

}  // namespace kq
