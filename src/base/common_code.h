#pragma once

#include <utility>

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"

// Code that nearly every file uses and the compiler makes from templates. It is read ahead with the headers
// that all have in common (cmake/Rooms.cmake), and so is made once, not in every file. Nobody includes or
// calls this.
namespace kq::common_code {

// "name" as a key and as a value: to the compiler texts of each length are a type of their own.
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
