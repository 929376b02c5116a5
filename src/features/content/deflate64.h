#pragma once

#include <functional>
#include <streambuf>
#include <string_view>

namespace kq {

// Unpacks Deflate64, a variant of Deflate with a larger window. Windows packs large files with it. `write`
// gets the content in pieces, and returns false to stop. Returns false if it was stopped or the data is
// damaged.
bool inflate64(std::streambuf& packed, const std::function<bool(std::string_view)>& write);

}  // namespace kq
