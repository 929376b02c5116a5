#include "protocol/password.h"

namespace kq {
namespace {

TEST(Password, IsKeptAsAHash) {
    EXPECT_EQ(hash_password(" secret\u00a0"), "5en6G6MezRroT3XKqkdPOmY/BfQ=");
    for (auto nothing : {"", " \t", "Serverpasswort", " optional "}) EXPECT_EQ(hash_password(nothing), "");
}

TEST(Password, IsProvenToOneServerOnOneLink) {
    auto prove = [](auto password, const std::string& server_key, auto transcript) {
        return password_proof(password_key(hash_password(password), server_key), transcript);
    };
    const std::string one(33, '1'), two(33, '2');
    auto proof = prove("secret", one, "wire");
    EXPECT_EQ(proof.size(), 44u);
    EXPECT_EQ(proof, prove("secret", one, "wire"));
    EXPECT_NE(proof, prove("Secret", one, "wire"));
    EXPECT_NE(proof, prove("secret", two, "wire"));
    EXPECT_NE(proof, prove("secret", one, "other wire"));
    EXPECT_EQ(prove("", one, "wire"), "");
}

}  // namespace
}  // namespace kq
