#pragma once

#include <string>
#include <string_view>

namespace kq {

std::string release_notes(std::string_view language);  // in German or English

}  // namespace kq
