#include "base/json.h"

#include <algorithm>
#include <limits>

#include "base/numbers.h"
#include "base/text.h"

namespace kq {
namespace {

constexpr int deepest_level = 128;

// Builds the value and stops at the first text that nests too deep.
class DepthGuard : public nlohmann::detail::json_sax_dom_parser<Json> {
    using Base = nlohmann::detail::json_sax_dom_parser<Json>;

  public:
    explicit DepthGuard(Json& root) : Base(root, false) {}

    bool start_object(std::size_t size) { return ++depth <= deepest_level && Base::start_object(size); }
    bool start_array(std::size_t size) { return ++depth <= deepest_level && Base::start_array(size); }
    bool end_object() { return --depth, Base::end_object(); }
    bool end_array() { return --depth, Base::end_array(); }
    template <class Exception>
    bool parse_error(std::size_t, const std::string&, const Exception& exception) {
        message = exception.what();
        return false;
    }

    int depth = 0;
    std::string message = "nested too deep";
};

std::optional<std::int64_t> as_integer(const Json& value) {
    if (value.is_number_unsigned()) {
        auto number = value.get<std::uint64_t>();
        if (number > std::uint64_t(std::numeric_limits<std::int64_t>::max())) return {};
        return std::int64_t(number);
    }
    if (value.is_number_integer()) return value.get<std::int64_t>();
    return {};
}

}  // namespace

Result<Json> parse_json(std::string_view text) {
    Json value;
    DepthGuard guard(value);
    if (!Json::sax_parse(text, &guard)) return fail(guard.message);
    return value;
}

std::string json_text(const Json& value, bool indented) {
    return value.dump(indented ? 2 : -1, ' ', false, Json::error_handler_t::replace);
}

Json words_json(const Words& words) {
    if (words.key.empty()) return words.text;
    Json values = Json::object();
    for (auto& [name, value] : words.values) values[name] = words_json(value);
    return {{"key", words.key}, {"values", std::move(values)}};
}

const Json* member(const Json& object, std::string_view key) {
    if (!object.is_object()) return nullptr;
    auto found = object.find(key);
    return found == object.end() || found->is_null() ? nullptr : &*found;
}

std::optional<std::string> optional_text_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    if (!value || !value->is_string()) return {};
    return value->get<std::string>();
}

std::string text_at(const Json& object, std::string_view key) {
    return optional_text_at(object, key).value_or("");
}

std::optional<std::int64_t> integer_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    return value ? as_integer(*value) : std::nullopt;
}

std::optional<double> number_at(const Json& object, std::string_view key) {
    auto value = member(object, key);
    if (!value || !value->is_number()) return {};
    return value->get<double>();
}

bool flag_at(const Json& object, std::string_view key, bool fallback) {
    auto value = member(object, key);
    return value && value->is_boolean() ? value->get<bool>() : fallback;
}

std::vector<std::int64_t> integers_at(const Json& object, std::string_view key) {
    std::vector<std::int64_t> numbers;
    auto list = member(object, key);
    if (!list || !list->is_array()) return numbers;
    for (const Json& value : *list)
        if (auto number = as_integer(value); number && *number >= 0) numbers.push_back(*number);
    return numbers;
}

std::string text_or_member(const Json& value, std::string_view key) {
    return value.is_string() ? value.get<std::string>() : text_at(value, key);
}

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
