#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "runtime/http.h"

namespace kq {

// What it takes to fill in the web form for problem reports.

bool is_plausible_email(std::string_view text);  // "a@b.c" is
// What goes back as "Cookie" after an answer with these headers: "a=1; b=2".
std::string cookie_header(const HttpHeaders& headers);
// The value of the form's field "csrf_token".
std::optional<std::string> csrf_token(std::string_view page);

}  // namespace kq
