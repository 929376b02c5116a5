#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kq {

// Appends a number in big-endian order, with `count` bytes.
inline void put_number(std::string& bytes, std::uint64_t number, int count) {
    while (count-- > 0) bytes += char(number >> (8 * count));
}

// Reads fields one after another. After the end of the data, all fields are 0 or empty, and `ok` is false.
struct ByteReader {
    std::string_view rest;
    bool ok = true;

    std::string_view take(std::size_t count) {
        if (count > rest.size()) ok = false;
        auto bytes = ok ? rest.substr(0, count) : std::string_view();
        rest.remove_prefix(bytes.size());
        return bytes;
    }
    std::uint64_t number(std::size_t count) {
        std::uint64_t value = 0;
        for (unsigned char byte : take(count)) value = value << 8 | byte;
        return value;
    }
};

inline const std::uint8_t* raw(std::string_view bytes) {
    return reinterpret_cast<const std::uint8_t*>(bytes.data());
}
inline std::uint8_t* raw(std::string& bytes) {
    return reinterpret_cast<std::uint8_t*>(bytes.data());
}

}  // namespace kq
