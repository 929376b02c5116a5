#include "session/records.h"

#include "base/clean_text.h"
#include "session/properties.h"

namespace kq {
namespace {

// how many properties a record can have; real servers send some dozens
constexpr std::size_t most_properties = 256;
// the largest size of a list in bytes: enough for 20,000 people
constexpr std::int64_t most_bytes = 64 << 20;

// Returns the approximate memory of a property in bytes.
std::int64_t cost(const PropertyMap::value_type& property) {
    return std::int64_t(100 + property.first.size() + property.second.size());
}

}  // namespace

std::string limited_text(const std::string& text) {
    constexpr std::size_t longest = 16'384;
    if (text.size() <= longest) return text;
    auto end = longest;
    while (end > 0 && (text[end] & 0xc0) == 0x80) --end;  // never cuts a character into pieces
    return text.substr(0, end);
}

const PropertyMap* RecordList::find(std::int64_t id) const {
    auto found = by_id.find(id);
    return found == by_id.end() ? nullptr : &found->second->properties;
}

PropertyMap* RecordList::change(std::int64_t id) {
    auto found = by_id.find(id);
    if (found == by_id.end()) return nullptr;
    found->second->revision = ++last_revision;
    return &found->second->properties;
}

void RecordList::set(std::int64_t id, const std::string& key, const std::string& value) {
    if (auto record = change(id)) keep(*record, key, value);
}

void RecordList::keep(PropertyMap& record, const std::string& key, const std::string& value) {
    PropertyMap::value_type property(key, limited_text(clean_property(key, value)));
    auto known = record.find(key);
    auto growth = cost(property) - (known == record.end() ? 0 : cost(*known));
    if (growth > 0 && kept_bytes + growth > most_bytes && key != id_key) return;
    kept_bytes += growth;
    record.insert_or_assign(key, std::move(property.second));
}

void RecordList::merge(const PropertyMap& properties) {
    auto id = prop_int(properties, id_key);
    if (!by_id.contains(id)) {
        if (records.size() >= most || kept_bytes >= most_bytes) return;
        records.push_back({id, {}, 0});
        by_id.emplace(id, std::prev(records.end()));
    }
    PropertyMap& record = *change(id);
    for (const auto& [key, value] : properties)
        if (record.size() < most_properties || key == id_key || record.contains(key))
            keep(record, key, value);
}

void RecordList::assign(const std::vector<PropertyMap>& list) {
    clear();
    for (const PropertyMap& properties : list)
        if (!by_id.contains(prop_int(properties, id_key))) merge(properties);
}

void RecordList::remove(std::int64_t id) {
    auto found = by_id.find(id);
    if (found == by_id.end()) return;
    for (const auto& property : found->second->properties) kept_bytes -= cost(property);
    records.erase(found->second);
    by_id.erase(found);
    ++last_revision;
}

void RecordList::clear() {
    records.clear();
    by_id.clear();
    kept_bytes = 0;
    ++last_revision;
}

}  // namespace kq
