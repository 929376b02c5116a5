/*
 * Measures proof of work by hashing the subject plus eight bytes, which `level` overwrites with
 * each new number.
 */
#include "protocol/work.h"

#include <botan/hash.h>

#include <array>
#include <bit>

#include "protocol/bytes.h"

namespace kq {

WorkMeter::WorkMeter(std::string_view subject)
    : message(subject), sha256(Botan::HashFunction::create_or_throw("SHA-256")) {
    message.resize(message.size() + 8);
}
WorkMeter::~WorkMeter() = default;

int WorkMeter::level(std::uint64_t number) {
    for (int i = 0; i < 8; ++i) message[message.size() - 1 - i] = char(number >> (8 * i));
    std::array<std::uint8_t, 32> digest;
    sha256->update(raw(message), message.size());
    sha256->final(digest.data());
    int bits = 0;
    for (auto byte : digest) {
        bits += std::countl_zero(byte);
        // Stop after the first byte that is not zero: a digest that begins with 00 1F gives 8 + 3
        // = 11.
        if (byte) break;
    }
    return bits;
}

}  // namespace kq
