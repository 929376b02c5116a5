/*
 * Keeps the user's identities, each with its private key and key offset, as records in one JSON
 * file. Changes pass through `change_identities`, which first makes sure that at least one
 * identity exists, so code inside its callback may rely on `active_record`. Lists and records are
 * returned through `without_key`, and the functions that pick an identity for use return a
 * `ChosenIdentity` that includes the key. Imported texts are turned into an identity with a key
 * offset before they are stored. For an old file, call `import_old_identities` before
 * `map_old_identity_ids`, because the mapping looks for matches among the stored identities.
 */
#include "features/profiles/identities.h"

#include <algorithm>

#include "base/text.h"
#include "protocol/key.h"

namespace kq {
namespace {

constexpr std::string_view file_name = "identities.json";

std::unexpected<Error> not_found() {
    return fail("failure.identityMissing");
}

Identity identity_of(const Json& record) {
    Identity identity{text_at(record, "privateKey")};
    // An offset that is negative, fractional or a text is ignored, and the identity keeps its
    // default offset.
    if (auto offset = member(record, "keyOffset"); offset && offset->is_number_unsigned())
        identity.key_offset = offset->get<std::uint64_t>();
    return identity;
}

// Writes the key together with the values derived from it. Change a stored key or offset only
// through this function, or "securityLevel" and "uniqueId" no longer fit the key.
void store_identity(Json& record, const Identity& identity) {
    record["privateKey"] = identity.private_key;
    record["keyOffset"] = identity.key_offset;
    record["securityLevel"] = security_level(identity);
    if (auto id = unique_id(identity)) record["uniqueId"] = *id;
}

// The random "id" only names the record, for example as "activeId" or in a bookmark. It is
// unrelated to "uniqueId", which comes from the key and is the same wherever that key is imported.
Json new_record(std::string_view name, const Identity& identity) {
    Json record{{"id", random_hex(32)}, {"name", name}};
    store_identity(record, identity);
    return record;
}

// Takes a copy, so the stored record keeps its key. "hasPrivateKey" must be set before the key is
// erased.
Json without_key(Json record) {
    record["hasPrivateKey"] = !text_at(record, "privateKey").empty();
    record.erase("privateKey");
    for (auto key : {"id", "name"}) record[key] = text_at(record, key);  // pages expect texts
    return record;
}

Json without_keys(const Json& records) {
    Json list = Json::array();
    for (const Json& record : records)
        if (record.is_object()) list.push_back(without_key(record));
    return list;
}

// Finds the record of an identity; nullptr if there is none.
Json* find_record(Json& document, std::string_view id) {
    // An empty id finds nothing; otherwise it would match a record that has no id. The document
    // must be an object or null, because `[]` with a name throws on other kinds of JSON.
    for (Json& record : document["identities"])
        if (!id.empty() && text_at(record, "id") == id) return &record;
    return nullptr;
}

// Falls back to the first valid record if "activeId" is missing or outdated. The document must
// contain at least one record that is an object, because the result of the search is dereferenced
// unchecked.
Json& active_record(Json& document) {
    if (auto record = find_record(document, text_at(document, "activeId"))) return *record;
    return *std::ranges::find_if(document["identities"],
                                 [](const Json& record) { return record.is_object(); });
}

// Parses the key only to find out whether it works, so that a broken one is reported with the
// identity's name.
Result<ChosenIdentity> usable(const Json& record) {
    ChosenIdentity chosen{text_at(record, "id"), identity_of(record)};
    if (auto key = PrivateKey::from_text(chosen.identity.private_key); !key)
        return fail("failure.identityUnusable", {{"name", text_at(record, "name")}, {"reason", key.error()}},
                    failure::identity);
    return chosen;
}

// Changes the stored identities in one step. If there are none, it creates the first one.
Result<Json> change_identities(const fs::path& data_dir, const std::function<void(Json& document)>& change) {
    // The shapes that the change below can handle: null, which `[]` turns into an object, or an
    // object whose "identities" is absent or a list.
    auto expected = [](const Json& document) {
        auto records = member(document, "identities");
        return document.is_null() || (document.is_object() && (!records || records->is_array()));
    };
    return update_json_file(
        data_dir, file_name,
        [&](Json& document) {
            Json& records = document["identities"];
            // Entries that are not objects don't count, so a list with nothing else also gets a
            // first identity.
            if (std::ranges::none_of(records, [](const Json& record) { return record.is_object(); })) {
                Json first = new_record("Talvori KQ", make_identity());
                first["isDefault"] = true;
                document["activeId"] = first["id"];
                records.push_back(std::move(first));
            }
            change(document);
        },
        expected);
}

// `change` must not add or remove records, because `record` points into the list and is read again
// afterwards.
Result<Json> change_identity(const fs::path& data_dir, std::string_view id,
                             const std::function<void(Json& document, Json& record)>& change) {
    // Stays an error unless the callback finds the record.
    Result<Json> result = not_found();
    TRY(change_identities(data_dir, [&](Json& document) {
        if (auto record = find_record(document, id)) {
            change(document, *record);
            result = without_key(*record);
        }
    }));
    return result;
}

// The new identity does not become the active one. If the file was empty, it ends up with two
// identities: the automatic first one, which is active, and this one.
Result<Json> add_identity(const fs::path& data_dir, std::string_view name, const Identity& identity) {
    Json record = new_record(name, identity);
    TRY(change_identities(data_dir, [&](Json& document) { document["identities"].push_back(record); }));
    return without_key(std::move(record));
}

// The result is a view into one of the arguments. If that is a temporary, use the result within
// the same expression.
std::string_view name_or(std::string_view name, std::string_view fallback) {
    name = trim(name);
    return name.empty() ? fallback : name;
}

// An exported file has the lines of a settings file:
//     [Identity]
//     name=Alice
//     identity="<exported text>"
struct ExportedIdentity {
    std::string name;
    std::string text;
};

ExportedIdentity read_export(std::string_view file) {
    ExportedIdentity result;
    for (auto line : split(file, '\n')) {
        // Only the first "=" separates, so the value may contain more of them: `Identity = "ab=="`
        // gives the key `identity` and the value `ab==`.
        auto equals = line.find('=');
        if (equals == line.npos) continue;
        auto key = ascii_lower(trim(line.substr(0, equals)));
        auto value = trim(line.substr(equals + 1));
        // A lone quotation mark both starts and ends with one, hence the check of the length.
        if (value.size() >= 2 && value.starts_with('"') && value.ends_with('"'))
            value = value.substr(1, value.size() - 2);
        if (key == "name") result.name = value;
        if (key == "identity") result.text = value;
    }
    // Without an "identity" line, the whole input counts as the exported text, so a bare key can
    // be pasted too.
    if (result.text.empty()) result.text = file;
    return result;
}

// Reads an identity from a text. Servers refuse an identity whose security level is too low, and this level
// depends on the key offset. If the text is only a private key, it contains no key offset. Then the parameter
// `key_offset` is used. If that is 0, a new key offset is calculated.
Result<Identity> read_identity(std::string_view text, std::uint64_t key_offset = 0) {
    auto identity = TRY(import_identity(text));
    // An offset in the text takes precedence: with 500 in the text and 900 as the parameter, 500
    // stays.
    if (!identity.key_offset) identity.key_offset = key_offset;
    return identity.key_offset ? identity : raise_security_level(std::move(identity), 8, {});
}

// Returns the list of identities in a file from version 2 of the program. The file is either the list itself,
// or an object with the list as its member "identities".
const Json& old_records(const Json& document) {
    // The result refers into `document`, which must outlive it.
    auto records = member(document, "identities");
    return records ? *records : document;
}

}  // namespace

// Only reads: unlike `active_identity`, it creates no first identity, and returns an empty list if
// there is none.
Json list_identities(const fs::path& data_dir) {
    Json document = read_json_file(data_dir, file_name);
    auto records = member(document, "identities");
    return records && records->is_array() ? without_keys(*records) : Json::array();
}

bool has_identity(const fs::path& data_dir, std::string_view id) {
    return std::ranges::any_of(list_identities(data_dir),
                               [&](const Json& record) { return text_at(record, "id") == id; });
}

Result<Json> active_identity(const fs::path& data_dir) {
    Json active;
    // Uses `change_identities` although nothing is changed here, because `active_record` needs an
    // existing identity.
    TRY(change_identities(data_dir, [&](Json& document) { active = without_key(active_record(document)); }));
    return active;
}

Result<Json> set_active_identity(const fs::path& data_dir, std::string_view id) {
    return change_identity(data_dir, id, [&](Json& document, Json&) { document["activeId"] = id; });
}

Result<Json> create_identity(const fs::path& data_dir, std::string_view name) {
    return add_identity(data_dir, name_or(name, "Neue Identität"), make_identity());
}

Result<Json> rename_identity(const fs::path& data_dir, std::string_view id, std::string_view name) {
    // A blank name leaves the present name as it is.
    return change_identity(
        data_dir, id, [&](Json&, Json& record) { record["name"] = name_or(name, text_at(record, "name")); });
}

Result<Json> delete_identity(const fs::path& data_dir, std::string_view id) {
    Result<Json> remaining = fail("failure.identityLast");
    TRY(change_identities(data_dir, [&](Json& document) {
        Json& records = document["identities"];
        // Counts valid records only. On this early return, `remaining` is still the error, so the
        // last identity cannot be deleted.
        if (without_keys(records).size() < 2) return;
        // The distance from the first element is the index to erase. An unknown id erases nothing,
        // and the call still succeeds.
        if (auto record = find_record(document, id)) records.erase(record - &records[0]);
        // Must follow the deletion: if the active identity was deleted, this makes the first
        // remaining one active.
        document["activeId"] = text_at(active_record(document), "id");
        remaining = without_keys(records);
    }));
    return remaining;
}

Result<Json> import_identity_text(const fs::path& data_dir, std::string_view name, std::string_view text) {
    auto exported = read_export(text);
    return add_identity(data_dir, name_or(name, name_or(exported.name, "Importierte Identität")),
                        TRY(read_identity(exported.text)));
}

Result<Json> import_identity_file(const fs::path& data_dir, const fs::path& file) {
    auto bytes = read_file(file, 1 << 20);
    if (!bytes) return fail("failure.fileRead", {{"reason", bytes.error()}});
    auto text = decode_text(*bytes);
    // The name in the file comes first, then the file's own name without its extension.
    return import_identity_text(data_dir, name_or(read_export(text).name, file.stem().string()), text);
}

Result<> export_identity_file(const fs::path& data_dir, std::string_view id, const fs::path& file) {
    Json document = read_json_file(data_dir, file_name);
    if (!document.is_object()) return not_found();
    auto record = find_record(document, id);
    if (!record) return not_found();
    auto name = text_at(*record, "name");
    // `read_export` works line by line, so a line break would cut the name short and start a line
    // of its own.
    std::ranges::replace_if(name, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    auto text =
        "[Identity]\nname=" + name + "\nidentity=\"" + TRY(export_identity(identity_of(*record))) + "\"\n";
    if (auto written = write_file(file, text); !written)
        return fail("failure.fileWrite", {{"reason", written.error()}});
    return {};
}

Result<ChosenIdentity> choose_identity(const fs::path& data_dir, std::string_view id) {
    Json record;
    TRY(change_identities(data_dir, [&](Json& document) {
        // An unknown id is no error here: the identity that is already active is used.
        // `same_identity` fails instead.
        if (find_record(document, id)) document["activeId"] = id;
        record = active_record(document);
    }));
    return usable(record);
}

Result<ChosenIdentity> same_identity(const fs::path& data_dir, std::string_view id) {
    Json document = read_json_file(data_dir, file_name);
    auto record = document.is_object() ? find_record(document, id) : nullptr;
    if (!record) return fail("failure.identityMissing", failure::identity_gone);
    return usable(*record);
}

Result<> store_key_offset(const fs::path& data_dir, std::string_view id, const Identity& identity) {
    TRY(change_identity(data_dir, id, [&](Json&, Json& record) {
        Identity stored = identity_of(record);
        // The key may have been replaced or a better offset stored in the meantime, so both are
        // compared with the current record. The level never drops.
        if (stored.private_key == identity.private_key && security_level(identity) > security_level(stored))
            store_identity(record, identity);
    }));
    return {};
}

Result<Json> import_old_identities(const fs::path& data_dir, const fs::path& file) {
    auto text = read_file(file);
    if (!text) return fail("failure.oldIdentitiesMissing", {{"file", file.string()}});
    auto document = parse_json(decode_text(*text));
    if (!document || !old_records(*document).is_array()) return fail("failure.oldIdentitiesInvalid");

    int imported = 0, skipped = 0;
    TRY(change_identities(data_dir, [&](Json& ours) {
        for (const Json& old : old_records(*document)) {
            auto identity = read_identity(text_at(old, "privateKey"), identity_of(old).key_offset);
            Json record = identity
                              ? new_record(name_or(text_at(old, "name"), "Importierte Identität"), *identity)
                              : Json();
            auto same_key = [&](const Json& other) {
                return text_at(other, "uniqueId") == text_at(record, "uniqueId");
            };
            // `ours` grows during the loop, so repetitions within the old file are skipped too:
            // the keys A, A, B give 2 imported and 1 skipped, if none was there before.
            if (!identity || std::ranges::any_of(ours["identities"], same_key)) {
                ++skipped;
            } else {
                ours["identities"].push_back(std::move(record));
                ++imported;
            }
        }
    }));
    return Json{{"imported", imported}, {"skipped", skipped}};
}

// Maps by unique id, since imported records get new ids. Identities that were skipped as already
// present are therefore mapped as well. If the file cannot be read or parsed, the document is null
// and the result is an empty object.
Json map_old_identity_ids(const fs::path& data_dir, const fs::path& file) {
    Json ids = Json::object();
    const Json ours = list_identities(data_dir);
    const Json document = parse_json(decode_text(read_file(file).value_or(""))).value_or(Json());
    for (const Json& old : old_records(document)) {
        auto identity = import_identity(text_at(old, "privateKey"));
        if (!identity) continue;
        for (const Json& record : ours)
            if (text_at(record, "uniqueId") == unique_id(*identity))
                ids[text_at(old, "id")] = text_at(record, "id");
    }
    return ids;
}

}  // namespace kq
