#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

namespace Botan {
class ECDH_PrivateKey;
}

namespace kq {

// A P-256 key pair.
class PrivateKey {
  public:
    static constexpr std::size_t public_key_size = 33;

    static PrivateKey generate();
    // Reads a text from `text()`, or a key in PKCS #8 format (Base64 or PEM).
    static Result<PrivateKey> from_text(std::string_view text);
    std::string text() const;  // the 32-byte number in Base64; secret

    std::string public_key() const;  // as a compressed point

    // Returns 32 bytes that only the owners of the two keys can calculate. Fails if `other` is not a public
    // key.
    Result<std::string> agree_with(std::string_view other) const;

  private:
    explicit PrivateKey(std::shared_ptr<const Botan::ECDH_PrivateKey> key) : key(std::move(key)) {}
    std::shared_ptr<const Botan::ECDH_PrivateKey> key;
};

}  // namespace kq
