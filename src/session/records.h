#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Limits a text to 16 KiB. This is for all texts in lists and histories. Real servers never send longer ones.
std::string limited_text(const std::string& text);

constexpr std::size_t most_records = 65'536;  // more than any server holds: client ids have 16 bits

// Stores the properties of a server's channels, clients or groups, in the order of their arrival. Each id
// occurs only once. If there are more than 64 MiB of data, the rest is dropped. Each change increases a
// revision number, so that the channel tree knows which records have changed.
class RecordList {
  public:
    struct Record {
        std::int64_t id = 0;
        PropertyMap properties;
        std::uint64_t revision = 0;  // increases with each change of this record
    };

    // `id_key` is "cid", "clid", "sgid" or "cgid". If the list already has `most` records, new ones are
    // dropped.
    explicit RecordList(std::string id_key, std::size_t most = most_records)
        : id_key(std::move(id_key)), most(most) {}
    RecordList(const RecordList&) = delete;

    const PropertyMap* find(std::int64_t id) const;  // null when there is none
    // returns the record, so that the caller can change it directly; do not store the pointer
    PropertyMap* change(std::int64_t id);
    // Changes one property of a record. Does nothing if the record does not exist.
    void set(std::int64_t id, const std::string& key, const std::string& value);

    // Copies all properties into the record with the same id, or adds a new record.
    void merge(const PropertyMap& properties);
    void assign(const std::vector<PropertyMap>& records);
    void remove(std::int64_t id);
    template <class Predicate>
    void remove_if(Predicate predicate) {
        for (auto next = records.begin(); next != records.end();) {
            auto record = next++;
            if (predicate(*record)) remove(record->id);
        }
    }
    void clear();

    auto begin() const { return records.begin(); }
    auto end() const { return records.end(); }
    std::size_t size() const { return records.size(); }
    bool empty() const { return records.empty(); }
    std::uint64_t revision() const { return last_revision; }  // increases with each change of any record

  private:
    void keep(PropertyMap& record, const std::string& key, const std::string& value);

    std::string id_key;
    std::size_t most;
    std::list<Record> records;
    std::map<std::int64_t, std::list<Record>::iterator> by_id;
    std::uint64_t last_revision = 0;
    // approximate memory of all records; changes through `change` are not counted
    std::int64_t kept_bytes = 0;
};

}  // namespace kq
