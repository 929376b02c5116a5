#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "session/session.h"

namespace kq {

// Client ids are given out again: who kicks or bans somebody from a dialog hits whom the dialog has shown, or
// nobody. Fails with this kind when the id belongs to somebody else by now. "" = the page has not said who it
// was.
constexpr std::string_view somebody_else = "somebody-else";
Task<> expect_person(std::shared_ptr<Tab> tab, std::int64_t client_id, std::string unique_id);

}  // namespace kq
