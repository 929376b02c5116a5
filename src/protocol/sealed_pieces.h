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

// A file on its way, so that nobody there can read it, change it, cut it or put another in its place: sealed
// pieces, numbered, the last one marked. One object for each end of a transfer. See "Files" in README.md.
class SealedPieces {
  public:
    static constexpr std::size_t key_size = 32, most_in_one = 65'536;
    static std::string new_key();

    enum class End { writes, reads };
    SealedPieces(std::string_view key, End end);
    SealedPieces(SealedPieces&&) noexcept;
    ~SealedPieces();

    std::string seal(std::string_view piece, bool is_last);

    // The next piece, from a function that fills the whole span or fails. Empty at most at the end.
    Result<std::string> read(const std::function<Result<>(std::span<char>)>& fill);
    bool has_ended() const { return ended; }

  private:
    void begin(std::string_view header);

    std::unique_ptr<Botan::AEAD_Mode> cipher;
    std::uint64_t number = 0;
    bool ended = false;
};

}  // namespace kq
