#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// Servers reuse client ids. So a kick or ban from a dialog could hit another person than the one that the
// dialog shows. To prevent this, `expect_person` fails with this kind if the id belongs to somebody else now.
// It succeeds if `unique_id` is "": then the page has not said who the person was.
constexpr std::string_view somebody_else = "somebody-else";
Task<> expect_person(std::shared_ptr<Tab> tab, std::int64_t client_id, std::string unique_id);

}  // namespace kq
