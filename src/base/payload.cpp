#include "base/payload.h"

#include "base/numbers.h"
#include "base/text.h"

namespace kq {

std::string trimmed_text_at(const Json& object, std::string_view key) {
    return std::string(trim(text_at(object, key)));
}

std::vector<std::string> texts_at(const Json& object, std::string_view key) {
    std::vector<std::string> texts;
    if (const Json* list = member(object, key); list && list->is_array())
        for (const Json& text : *list)
            if (text.is_string()) texts.push_back(text);
    return texts;
}

std::optional<std::int64_t> lenient_integer_at(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    if (!value) return {};
    if (value->is_string()) return parse_integer(trim(value->get_ref<const std::string&>()));
    if (auto whole = integer_at(object, key)) return whole;
    return value->is_number() ? std::optional(saturate<std::int64_t>(value->get<double>())) : std::nullopt;
}

}  // namespace kq
