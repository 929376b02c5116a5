#pragma once

#include <string>

#include "base/json.h"

namespace kq {

// `Json::sax_parse` passes each part of a JSON text to this class, which builds the value in `root`. Parsing
// stops at the first error, and at the first value that is nested too deeply. `root` then contains everything
// before that.
class JsonReader : public nlohmann::detail::json_sax_dom_parser<Json> {
    using Base = nlohmann::detail::json_sax_dom_parser<Json>;

  public:
    static constexpr int deepest = 128;

    explicit JsonReader(Json& root) : Base(root, false) {}

    bool start_object(std::size_t size) { return ++depth <= deepest && Base::start_object(size); }
    bool start_array(std::size_t size) { return ++depth <= deepest && Base::start_array(size); }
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

}  // namespace kq
