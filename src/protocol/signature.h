#pragma once

#include <string_view>

namespace kq {

// Whether the owner of this Ed25519 key (32 bytes) has signed the text.
bool has_signed(std::string_view public_key, std::string_view text, std::string_view signature);

}  // namespace kq
