#include "features/people/same_person.h"

#include "base/translations.h"
#include "session/properties.h"
#include "session/refusals.h"

namespace kq {

Task<> expect_person(std::shared_ptr<Tab> tab, std::int64_t client_id, std::string unique_id) {
    if (unique_id.empty()) co_return Result<>();
    constexpr const char* key = "client_unique_identifier";
    if (auto client = tab->session.clients.find(client_id)) {
        if (prop_text(*client, key) == unique_id) co_return Result<>();
    } else if (tab->session.is_connected()) {  // the client may be in a hidden channel: ask the server
        auto rows = co_await send_request(tab, "clientinfo", {{"clid", std::to_string(client_id)}});
        if (rows && !rows->empty() && prop_text(rows->front(), key) == unique_id) co_return Result<>();
        // If the server does not know the client, the person has left, and this function fails with the error
        // "person.gone". After any other error it is not clear who has the client id now, so that error is
        // returned.
        if (!rows && refusal_kind(rows.error()) != refusal::person_unknown)
            co_return std::unexpected(rows.error());
    }
    co_return fail(lookup_translation("person.gone"), somebody_else);
}

}  // namespace kq
