#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "protocol/command.h"

namespace kq {

// Cuts a text off at 16 KiB, for everything that is kept in lists and histories. No honest text of a server
// is longer.
std::string limited_text(const std::string& text);

constexpr std::size_t most_records = 65'536;  // more than any server holds: client ids have 16 bits

// What the server has told about things of one kind (channels, clients or groups), in the order of their
// arrival. Each id occurs once. Data beyond 64 MiB is not kept. All changes go through the list, so that the
// channel tree knows which records it has to read again.
class RecordList {
  public:
    struct Record {
        std::int64_t id = 0;
        PropertyMap properties;
        std::uint64_t revision = 0;  // increases with every change
    };

    // `id_key` is "cid", "clid", "sgid" or "cgid". Once the list has `most` records, new ones are not kept.
    explicit RecordList(std::string id_key, std::size_t most = most_records)
        : id_key(std::move(id_key)), most(most) {}
    RecordList(const RecordList&) = delete;

    const PropertyMap* find(std::int64_t id) const;  // null when there is none
    PropertyMap* change(std::int64_t id);            // for writing at once; do not keep the pointer
    // Does nothing when there is no such record.
    void set(std::int64_t id, const std::string& key, const std::string& value);

    // Writes every property into the record of the same id, or appends a new record.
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
    std::uint64_t revision() const { return last_revision; }  // increases with every change of any record

  private:
    void keep(PropertyMap& record, const std::string& key, const std::string& value);

    std::string id_key;
    std::size_t most;
    std::list<Record> records;
    std::map<std::int64_t, std::list<Record>::iterator> by_id;
    std::uint64_t last_revision = 0;
    std::int64_t kept_bytes = 0;  // roughly: what is written through `change` is not counted
};

}  // namespace kq
