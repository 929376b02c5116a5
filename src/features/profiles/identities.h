#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "protocol/identity.h"

namespace kq {

// The user's identities: "identities.json" in the data folder, {"activeId", "identities": [record...]}, with
// at least one record. A record has "id", "name", "uniqueId", "privateKey", "keyOffset", "securityLevel",
// "isDefault" and any other members that were stored with it. A lost private key cannot be restored. So
// records with unknown content stay in the file, and a damaged file is kept under another name.
//
// All functions here block, so call them on the thread pool. They are thread-safe. The records that they
// return have "hasPrivateKey" instead of the private key.

Json list_identities(const fs::path& data_dir);  // [] when the file cannot be read
bool has_identity(const fs::path& data_dir, std::string_view id);
Result<Json> active_identity(const fs::path& data_dir);
Result<Json> set_active_identity(const fs::path& data_dir, std::string_view id);
Result<Json> create_identity(const fs::path& data_dir, std::string_view name);
Result<Json> rename_identity(const fs::path& data_dir, std::string_view id, std::string_view name);
// Deletes an identity, and returns the other ones.
Result<Json> delete_identity(const fs::path& data_dir, std::string_view id);

// `text` is the content of an exported file, or a private key alone.
Result<Json> import_identity_text(const fs::path& data_dir, std::string_view name, std::string_view text);
Result<Json> import_identity_file(const fs::path& data_dir, const fs::path& file);
Result<> export_identity_file(const fs::path& data_dir, std::string_view id, const fs::path& file);

namespace failure {
constexpr std::string_view identity = "identity";  // error kind: the identity has no usable key
// The kind of the error if an identity no longer exists. Pages then ask the user whether to use another
// identity.
constexpr std::string_view identity_gone = "identity-gone";
}  // namespace failure

// The identity for a new connection. If there is an identity with this id, it is used and becomes the active
// one. Otherwise the active identity is used. Fails if the identity has no usable key, because only the user
// may decide to use another identity.
struct ChosenIdentity {
    std::string id;
    Identity identity;
};
Result<ChosenIdentity> choose_identity(const fs::path& data_dir, std::string_view id = {});
// Returns the identity that the user had on a server before, so that the server recognises them. Fails if the
// identity is missing. Does not change which identity is active.
Result<ChosenIdentity> same_identity(const fs::path& data_dir, std::string_view id);

// Stores the key offset if it gives the identity a higher security level.
Result<> store_key_offset(const fs::path& data_dir, std::string_view id, const Identity& identity);

// Reads the identities of version 2 of the program from `file`, and adds those that the user does not have
// yet. Returns {"imported", "skipped"}.
Result<Json> import_old_identities(const fs::path& data_dir, const fs::path& file);
// An imported identity may have got a new id. Returns for each identity of version 2: {old id: present id}.
Json map_old_identity_ids(const fs::path& data_dir, const fs::path& file);

}  // namespace kq
