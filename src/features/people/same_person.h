#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// The `kind` of the error with which `expect_person` fails if a client id no longer belongs to the person
// whom a dialog shows. Servers reuse client ids, so a kick or ban could otherwise hit another person. With an
// empty `unique_id` there is no error: then the page has not said whom it means.
constexpr std::string_view somebody_else = "somebody-else";
Task<> expect_person(std::shared_ptr<Tab> tab, std::int64_t client_id, std::string unique_id);

}  // namespace kq
