#include "base/result.h"

#include "base/text.h"
#include "base/translations.h"

namespace kq {

Error::operator Words() const {
    Words words(text);
    words.key = key;
    words.values = values;
    return words;
}

Error make_error(std::string text, std::string_view kind) {
    return make_error(std::move(text), WordValues(), kind);
}

Error make_error(std::string text, WordValues values, std::string_view kind) {
    return reworded(Error{.text = {}, .kind = kind}, std::move(text), std::move(values));
}

namespace {

// Error texts from outside, for example from a server, are cut off at this length. A very long text would
// block the window that shows it.
constexpr std::size_t longest_text = 2000;

}  // namespace

Error reworded(Error error, std::string text, WordValues values) {
    bool is_key = text.starts_with("failure.");
    error.text = is_key ? german_text(text, values) : first_characters(text, longest_text);
    error.key = is_key ? std::move(text) : std::string();
    error.values = std::move(values);
    return error;
}

}  // namespace kq
