#include "features/forum/signed_data.h"

#include <botan/data_src.h>
#include <botan/pubkey.h>
#include <botan/x509_key.h>

#include "base/text.h"

namespace kq {
namespace {

bool verifies(std::string_view key, std::string_view data, std::string_view signature) {
    auto bytes = [](std::string_view text) { return reinterpret_cast<const std::uint8_t*>(text.data()); };
    try {
        Botan::DataSource_Memory source(bytes(key), key.size());
        std::unique_ptr<Botan::Public_Key> read(Botan::X509::load_key(source));
        return Botan::PK_Verifier(*read, "EMSA3(SHA-256)")
            .verify_message(bytes(data), data.size(), bytes(signature), signature.size());
    } catch (const std::exception&) {
        return false;  // an invalid key; the caller then tries the next one
    }
}

}  // namespace

bool is_signed_by(std::string_view keys, std::string_view data, std::string signature) {
    std::erase_if(signature, [](unsigned char c) { return c <= ' '; });
    signature.erase(signature.find_last_not_of('=') + 1);
    auto decoded = from_base64(signature);
    constexpr std::string_view end = "-----END PUBLIC KEY-----";
    while (decoded) {
        auto at = keys.find(end);
        if (at == keys.npos) return false;
        if (verifies(trim(keys.substr(0, at + end.size())), data, *decoded)) return true;
        keys.remove_prefix(at + end.size());
    }
    return false;
}

std::string unpack_signed_data(std::string_view packed) {
    std::string usual(trim(packed));
    std::ranges::replace(usual, '-', '+');
    std::ranges::replace(usual, '_', '/');
    auto data = from_base64(usual);
    return data && trim(*data).starts_with('{') && valid_text(*data) == *data ? *data : "";
}

Result<Renewal> read_renewal(const Json& answer, std::string_view keys) {
    auto code = text_at(answer, "code"), status = text_at(answer, "status");
    bool refused = !flag_at(answer, "success", true);
    if (code == "not_logged_in" || code == "invalid_session" ||
        (status == "ok" && refused && integer_at(answer, "code") == 1))
        return LoginGone();

    auto data = text_at(answer, "data");
    if (!trim(data).starts_with('{')) data = unpack_signed_data(text_at(answer, "raw"));
    auto proof = first_text(answer, {"sign", "signature", "proof"});
    if (data.empty() || proof.empty() || refused || (status != "ok" && status != "success")) {
        auto reason = optional_text_at(answer, "error_message");
        return fail(reason.value_or("Forum-Identität konnte nicht erneuert werden."));
    }
    if (!is_signed_by(keys, data, proof)) return fail("Erneuerte Forum-Signatur ist ungültig.");
    return RenewedData{data, proof, first_text(answer, {"auth-key", "auth_key", "key"})};
}

std::string first_text(const Json& object, std::initializer_list<std::string_view> names) {
    for (auto name : names)
        if (auto text = trimmed_text_at(object, name); !text.empty()) return text;
    return "";
}

}  // namespace kq
