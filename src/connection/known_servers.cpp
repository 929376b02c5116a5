#include "connection/known_servers.h"

#include "base/text.h"
#include "connection/server_address.h"

namespace kq {
namespace {

constexpr std::string_view file = "known-servers.json";

// "voice.example.org" and "voice.example.org:9987" may be two servers: the domain can tell of another port.
std::string entry_name(std::string_view address) {
    return ascii_lower(srv_domain(address).value_or(with_port(address)));
}

}  // namespace

std::string known_server_key(const fs::path& data_dir, std::string_view address) {
    return from_base64(text_at(read_json_file(data_dir, file), entry_name(address))).value_or("");
}

Result<> remember_server_key(const fs::path& data_dir, std::string_view address, std::string_view key) {
    TRY(update_json_file(
        data_dir, file, [&](Json& servers) { servers[entry_name(address)] = base64(key); },
        [](const Json& servers) { return servers.is_object(); }));
    return {};
}

}  // namespace kq
