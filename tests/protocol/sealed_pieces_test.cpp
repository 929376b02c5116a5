#include "protocol/sealed_pieces.h"

#include <gtest/gtest.h>

namespace kq {
namespace {

// Decrypts an encrypted file. Returns an error if the file is incomplete or damaged.
Result<std::string> read_all(const std::string& key, std::string_view bytes) {
    SealedPieces pieces(key, SealedPieces::End::reads);
    auto fill = [&](std::span<char> wanted) -> Result<> {
        if (bytes.size() < wanted.size()) return fail("ended");
        bytes.copy(wanted.data(), wanted.size());
        bytes.remove_prefix(wanted.size());
        return {};
    };
    std::string all;
    while (!pieces.has_ended()) all += TRY(pieces.read(fill));
    return all;
}

TEST(SealedPieces, GiveTheWholeFileOrNothing) {
    auto key = SealedPieces::new_key();
    SealedPieces pieces(key, SealedPieces::End::writes);
    auto first = pieces.seal("one ", false), second = pieces.seal("two ", false),
         last = pieces.seal("", true);
    EXPECT_EQ(read_all(key, first + second + last), "one two ");

    auto changed = first;
    changed.back() ^= 1;
    auto ended_early = second;
    ended_early.front() = char(0x80);
    for (auto& bytes : {first + second, second + first + last, first + last, first + first + last,
                        changed + second + last, first + ended_early, std::string("\x7f\xff\xff\xff")})
        EXPECT_FALSE(read_all(key, bytes));
    EXPECT_FALSE(read_all(SealedPieces::new_key(), first + second + last));
}

}  // namespace
}  // namespace kq
