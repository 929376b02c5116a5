#pragma once

#include <string>
#include <string_view>

#include "base/files.h"
#include "protocol/identity.h"

namespace kq {

// The user's identities: "identities.json" in the data folder, {"activeId", "identities": [record...]}, never
// without a record. A record holds "id", "name", "uniqueId", "privateKey", "keyOffset", "securityLevel",
// "isDefault" and whatever else was stored with it. Private keys cannot be made again: what we do not
// understand stays where it is, and a damaged file is kept aside.
//
// All functions here block (they are for the pool) and may run side by side. Records come without the private
// key, with "hasPrivateKey" in its place.

Json list_identities(const fs::path& data_dir);  // [] when the file cannot be read
bool has_identity(const fs::path& data_dir, std::string_view id);
Result<Json> active_identity(const fs::path& data_dir);
Result<Json> set_active_identity(const fs::path& data_dir, std::string_view id);
Result<Json> create_identity(const fs::path& data_dir, std::string_view name);
Result<Json> rename_identity(const fs::path& data_dir, std::string_view id, std::string_view name);
Result<Json> delete_identity(const fs::path& data_dir, std::string_view id);  // the remaining records

// From the text of an exported file, or a key alone.
Result<Json> import_identity_text(const fs::path& data_dir, std::string_view name, std::string_view text);
Result<Json> import_identity_file(const fs::path& data_dir, const fs::path& file);
Result<> export_identity_file(const fs::path& data_dir, std::string_view id, const fs::path& file);

namespace failure {
constexpr std::string_view identity = "identity";            // the stored one has no usable key
constexpr std::string_view identity_gone = "identity-gone";  // pages ask whether another one will do
}  // namespace failure

// The identity for a connection: the one with this id, which becomes the active one, or else the active one.
// Nothing takes the place of one without a usable key: that is for the user to decide.
struct ChosenIdentity {
    std::string id;
    Identity identity;
};
Result<ChosenIdentity> choose_identity(const fs::path& data_dir, std::string_view id = {});
// For whoever comes back to where he is known by it: this one or none, and the active one stays what it is.
Result<ChosenIdentity> same_identity(const fs::path& data_dir, std::string_view id);

// Keeps a key offset that gives the stored identity a higher level.
Result<> store_key_offset(const fs::path& data_dir, std::string_view id, const Identity& identity);

// Adds the identities of version 2 of the program that are not here yet: {"imported", "skipped"}.
Result<Json> import_old_identities(const fs::path& data_dir, const fs::path& file);
// Which of ours an identity of version 2 has become: {old id: id}.
Json map_old_identity_ids(const fs::path& data_dir, const fs::path& file);

}  // namespace kq
