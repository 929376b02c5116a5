/*
 * Encrypts a stream in pieces with AES-256-GCM. Each piece is a 4-byte header with its length and
 * the last mark, then the encrypted bytes and the tag. The piece number is not sent: both ends
 * count, so pieces must be read in the order in which they were sealed.
 */
#include "protocol/sealed_pieces.h"

#include <botan/aead.h>

#include "protocol/bytes.h"
#include "protocol/opening.h"

namespace kq {
namespace {

constexpr std::size_t length_size = 4;
// The top bit is free because lengths end at 65,536. A last piece of 5 bytes has the header
// 0x80000005.
constexpr std::uint64_t last_mark = 1U << 31;

}  // namespace

std::string SealedPieces::new_key() {
    return random_bytes(key_size);
}

// Each object counts from 0, so a second writer with the same key would repeat nonces.
SealedPieces::SealedPieces(std::string_view key, End end)
    : cipher(Botan::AEAD_Mode::create_or_throw("AES-256/GCM",
                                               end == End::writes ? Botan::ENCRYPTION : Botan::DECRYPTION)) {
    cipher->set_key(raw(key), key.size());
}
SealedPieces::SealedPieces(SealedPieces&&) noexcept = default;
SealedPieces::~SealedPieces() = default;

void SealedPieces::begin(std::string_view header) {
    cipher->set_associated_data(raw(header), header.size());
    std::string nonce(4, '\0');
    // A missing, repeated or swapped piece meets the wrong number here, and its tag does not
    // match.
    put_number(nonce, number++, 8);
    cipher->start(raw(nonce), nonce.size());
}

std::string SealedPieces::seal(std::string_view piece, bool is_last) {
    std::string bytes;
    put_number(bytes, piece.size() | (is_last ? last_mark : 0), int(length_size));
    begin(bytes);
    Botan::secure_vector<std::uint8_t> sealed(raw(piece), raw(piece) + piece.size());
    cipher->finish(sealed);
    return bytes.append(sealed.begin(), sealed.end());
}

Result<std::string> SealedPieces::read(const std::function<Result<>(std::span<char>)>& fill) {
    std::string header(length_size, '\0');
    TRY(fill(header));
    auto size = ByteReader{header}.number(length_size);
    bool is_last = size & last_mark;
    size &= ~last_mark;
    // The header is not yet verified, so the size is limited before memory is reserved for it.
    if (ended || size > most_in_one || (size == 0 && !is_last)) return fail("a piece that is none");
    Botan::secure_vector<std::uint8_t> sealed(size + tag_size);
    TRY(fill({reinterpret_cast<char*>(sealed.data()), sealed.size()}));
    begin(header);
    try {
        cipher->finish(sealed);
    } catch (const Botan::Exception&) {
        return fail("a piece that somebody has changed");
    }
    // Set only after the tag has confirmed the header, so a forged mark cannot end the file early.
    ended = is_last;
    return std::string(sealed.begin(), sealed.end());
}

}  // namespace kq
