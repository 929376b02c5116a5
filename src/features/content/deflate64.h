#pragma once

#include <functional>
#include <streambuf>
#include <string_view>

namespace kq {

// Unpacks Deflate64, the kind of Deflate with a longer reach that Windows packs large files with. `write`
// takes the content in pieces; false ends it. False when it was ended or the data is damaged.
bool inflate64(std::streambuf& packed, const std::function<bool(std::string_view)>& write);

}  // namespace kq
