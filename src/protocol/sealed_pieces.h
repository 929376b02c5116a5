#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/result.h"

namespace Botan {
class AEAD_Mode;
}

namespace kq {

// Encrypts or decrypts a file while it is transferred. So an attacker in the network cannot read, change,
// shorten or replace it. The file is sent in encrypted, numbered pieces, and the last one is marked. Each
// side of a transfer needs its own object. See "Files" in README.md.
class SealedPieces {
  public:
    static constexpr std::size_t key_size = 32, most_in_one = 65'536;
    static std::string new_key();

    enum class End { writes, reads };
    SealedPieces(std::string_view key, End end);
    SealedPieces(SealedPieces&&) noexcept;
    ~SealedPieces();

    std::string seal(std::string_view piece, bool is_last);

    // Reads the next piece. `fill` must fill the whole span or fail. Only the last piece may be empty.
    Result<std::string> read(const std::function<Result<>(std::span<char>)>& fill);
    bool has_ended() const { return ended; }

  private:
    void begin(std::string_view header);

    std::unique_ptr<Botan::AEAD_Mode> cipher;
    std::uint64_t number = 0;
    bool ended = false;
};

}  // namespace kq
