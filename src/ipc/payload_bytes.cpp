/*
 * Reads the member "data" of a payload as raw bytes, whichever form it has.
 */
#include "ipc/payload_bytes.h"

namespace kq {

std::optional<std::string> payload_bytes(const Json& payload) {
    const Json* data = member(payload, "data");
    if (data && data->is_binary()) return std::string(data->get_binary().begin(), data->get_binary().end());
    bool wrapped = data && data->is_object();
    const Json& owner = wrapped ? *data : payload;
    const char* key = wrapped ? "__bytes" : "data";
    // An empty list passes this check and gives an empty string, not nullopt.
    if (const Json* list = member(owner, key); !list || !list->is_array()) return {};
    std::string bytes;
    // 256 becomes the byte 0, and -1 becomes 255.
    for (std::int64_t number : integers_at(owner, key)) bytes += char(number);
    return bytes;
}

}  // namespace kq
