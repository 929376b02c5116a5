#pragma once

#include <concepts>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace kq {

// A message for the user. `text` is for places that only support plain text. `key` is a key in locales/, and
// `values` replace its placeholders. From these two, pages create the message in the user's language. Without
// a key, there is only the text.
struct Words {
    Words() = default;
    template <std::convertible_to<std::string_view> Text>
    Words(const Text& text) : text(std::string_view(text)) {}

    std::string text, key;
    std::vector<std::pair<std::string, Words>> values;
};
using WordValues = std::vector<std::pair<std::string, Words>>;

// The reason of a failure, as a text that can be shown to the user. Code must not compare this text. To
// handle a certain failure, check `server_code` or `kind`.
struct Error {
    std::string text;              // in German, or as the server has sent it
    std::int64_t server_code = 0;  // the number in the server's "error" line; 0 = not from the server
    // The kind of the failure, for code that has to recognise it: a constant such as `failure::silence`,
    // which is declared next to the code that creates the error. Pages get it, too. Empty = no special kind.
    std::string_view kind = {};
    std::string detail = {};              // additional text from the server: its "extra_msg"
    std::int64_t missing_permission = 0;  // the server's id of the permission that the user lacks
    std::string key = {};                 // a key in locales/, see `Words`
    WordValues values = {};

    operator Words() const;
    bool operator==(const Error& other) const {
        return text == other.text && server_code == other.server_code && kind == other.kind &&
               detail == other.detail;
    }
};

// Functions return errors as values. A Result contains either the requested value or the error.
template <class T = void>
using Result = std::expected<T, Error>;

// If users may see the error, `text` is a key in locales/, like "failure.notConnected". If only callers and
// the log see it, `text` is the English text itself, like "no address".
Error make_error(std::string text, std::string_view kind = {});
Error make_error(std::string text, WordValues values, std::string_view kind = {});
// Returns the same error with a new text. The old text may be one of the `values`.
Error reworded(Error error, std::string text, WordValues values = {});

inline std::unexpected<Error> fail(std::string text, std::string_view kind = {}) {
    return std::unexpected(make_error(std::move(text), kind));
}
inline std::unexpected<Error> fail(std::string text, WordValues values, std::string_view kind = {}) {
    return std::unexpected(make_error(std::move(text), std::move(values), kind));
}

}  // namespace kq

// TRY(result) is the value of the result; when it holds an error, the function returns that error.
// CO_TRY does the same in a coroutine: auto rows = CO_TRY(co_await send_request(tab, "clientlist"));
#define KQ_TRY_WITH(leave, ...)                                              \
    ({                                                                       \
        auto&& kq_result = (__VA_ARGS__);                                    \
        if (!kq_result) leave std::unexpected(std::move(kq_result).error()); \
        *std::move(kq_result);                                               \
    })
#define TRY(...) KQ_TRY_WITH(return, __VA_ARGS__)
#define CO_TRY(...) KQ_TRY_WITH(co_return, __VA_ARGS__)
