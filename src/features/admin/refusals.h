#pragma once

#include <string_view>

#include "base/result.h"

namespace kq {

// Why a server does not do what an administrator wants, as far as it matters for what comes next.
namespace refusal {
constexpr std::string_view nothing_there = "nothing-there";
constexpr std::string_view not_allowed = "not-allowed";
constexpr std::string_view privilege_key = "privilege-key";  // there is no such key (any more)
constexpr std::string_view name_taken = "name-taken";
constexpr std::string_view exists = "exists";  // just the same is there already
}  // namespace refusal

// "" for everything else. The number of a refusal tells its kind; only where we do not know the number, the
// words do.
std::string_view refusal_kind(const Error& error);

}  // namespace kq
