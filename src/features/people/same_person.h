#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// Servers give the client ids of people who have left to others. So kicking or banning from a dialog must hit
// the person whom the dialog has shown, or nobody: `expect_person` fails with this kind if the id belongs to
// somebody else now. It succeeds if `unique_id` is "", which means that the page has not said who the person
// was.
constexpr std::string_view somebody_else = "somebody-else";
Task<> expect_person(std::shared_ptr<Tab> tab, std::int64_t client_id, std::string unique_id);

}  // namespace kq
