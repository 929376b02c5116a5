#pragma once

#include <utility>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"

// Makes the build faster. Nearly every file uses the template code in this file. Because this file is part of
// the precompiled header (cmake/Rooms.cmake), the compiler generates that code only once. The functions in
// this file are never called.
namespace kq::common_code {

// Uses a string literal as a key and as a value in JSON, so that the compiler generates the template code for
// that. Literals of different lengths have different types in C++, so each length needs its own copy of the
// code.
template <std::size_t size>
void text_in_json(const char (&text)[size]) {
    Json object{{text, text}};
    object[text] = text;
}
template <std::size_t... sizes>
void texts_in_json(const char* text, std::index_sequence<sizes...>) {
    (text_in_json(reinterpret_cast<const char(&)[sizes + 1]>(*text)), ...);
}

inline void json(Json& a, const Json& b, const std::string& text, Result<Json>& result) {
    texts_in_json("", std::make_index_sequence<24>());
    a = {{"text", text},
         {"flag", true},
         {"number", 1},
         {"long", std::int64_t(1)},
         {"list", Json::array({b, 1})}};
    a[text] = b;
    a.push_back(b);
    a["list"].push_back(std::move(a));
    if (a == b) a = Json::object();
    for (auto& [key, value] : a.items()) result = value;
    for (auto& each : b) a = each;
    a = Json(std::vector<std::string>{text});
    text_at(a, b.get<std::string>());
}

}  // namespace kq::common_code
